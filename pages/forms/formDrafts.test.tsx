// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { beginAccountScope } from '../base/accountScope';
import { enterSurroundings } from '../base/surroundings';
import { DraftBoundInput, DraftBoundTextarea } from './DraftBoundField';
import {
  draftFieldValue,
  formValues,
  loadFormDraft,
  notifyDraftFieldValue,
  readBatchDraft,
  restoreFormDraft,
  saveFormDraft,
  saveFormDraftFromElement,
  writeBatchDraft,
} from './formDrafts';
import { clearTemplateLocksForCurrentForm, mergeTemplateDraftValues } from './templateLocks';

beforeEach(() => {
  enterSurroundings();
  sessionStorage.clear();
  document.body.innerHTML = '';
  beginAccountScope({ actor_user_id: 1 });
});
afterEach(() => vi.unstubAllGlobals());

function aForm(html: string): HTMLFormElement {
  document.body.innerHTML = `<form>${html}</form>`;
  return document.querySelector('form') as HTMLFormElement;
}

const control = (name: string) => document.querySelector(`[name="${name}"]`) as HTMLInputElement;

describe('the draft of a page', () => {
  test('belongs to an account, a page and a market', () => {
    saveFormDraft('detail', 'domestic', { prompt_卖点: '轻' });
    expect(draftFieldValue('detail', 'domestic', 'prompt_卖点_mini')).toBe('轻');
    expect(draftFieldValue('detail', 'crossBorder', 'prompt_卖点', '无')).toBe('无');
    beginAccountScope({ actor_user_id: 2 });
    expect(loadFormDraft('detail', 'domestic')).toEqual({ params: {}, locked: {} });
  });

  test('never holds the folder, which belongs to the computer', () => {
    const form = aForm('<input name="param_output_dir_输出目录" value="/out"><input name="a" value="1">');
    saveFormDraftFromElement('white', 'domestic', form);
    expect(loadFormDraft('white', 'domestic').params).toEqual({ a: '1' });
    expect(formValues(form).params).toMatchObject({ param_output_dir_输出目录: '/out' });
  });

  test.each([
    ['a parameter is changed', { param_比例: '3:4' }, { prompt_a: '模板' }],
    ['a prompt is written by hand', { prompt_b: '自己' }, {}],
  ])("when %s, the template's values are %j", (_, params, locked) => {
    saveFormDraft('detail', 'domestic', {}, { prompt_a: '模板' });
    saveFormDraft('detail', 'domestic', params);
    expect(loadFormDraft('detail', 'domestic')).toEqual({ params, locked });
  });

  test('is forgotten while storage is full, and typing goes on', () => {
    const setItem = () => {
      throw new Error('QuotaExceededError');
    };
    vi.stubGlobal('sessionStorage', { getItem: () => null, setItem });
    saveFormDraft('detail', 'domestic', { prompt_卖点: '轻' });
  });

  test('is read from older and from broken storage', () => {
    const key = 'orvx.form.drafts.v1:account:actor-1';
    sessionStorage.setItem(key, JSON.stringify({ 'domestic:white': { product_type: '杯子', other: 1 } }));
    expect(loadFormDraft('white', 'domestic')).toEqual({ params: { product_type: '杯子' }, locked: {} });
    sessionStorage.setItem(key, '{');
    expect(loadFormDraft('white', 'domestic').params).toEqual({});
  });

  test('comes back into a form, but for secrets and what the page keeps itself', () => {
    saveFormDraft('detail', 'domestic', { a: '1', b: '2', c: '3', d: '4' }, { a: '模板' });
    const fields = '<input name="a" data-template-value="x" data-template-placeholder="名称" disabled>';
    const secrets = '<input name="b" data-secret="true"><input name="c" type="password">';
    restoreFormDraft(aForm(`${fields}${secrets}<input name="d" value="0">`), 'detail', 'domestic', ['d']);
    expect(['a', 'b', 'c', 'd'].map((name) => control(name).value)).toEqual(['模板', '', '', '0']);
    const { disabled, placeholder, dataset } = control('a');
    expect([disabled, placeholder, { ...dataset }]).toEqual([false, '名称', {}]);
  });

  test('of a batch is replaced whole', () => {
    writeBatchDraft('domestic', 'image', { model: 'a', outputDir: '/out' });
    writeBatchDraft('domestic', 'image', { model: 'b' });
    expect(readBatchDraft('domestic', 'image')).toEqual({ model: 'b' });
    expect(readBatchDraft('domestic', 'video')).toEqual({});
  });
});

describe('a template', () => {
  const asNamed = (_: string, values: Record<string, string>) => values;

  test('gives the prompts, and fills what was left empty', () => {
    saveFormDraft('detail', 'domestic', {}, { prompt_a: '模板\n提示', param_b: '默认', param_c: '默认' });
    const values = { params: { prompt_a: '自己', param_b: '自己', param_c: '' }, locked: {}, prompt: '自己' };
    expect(mergeTemplateDraftValues('detail', 'domestic', values, asNamed)).toMatchObject({
      params: { prompt_a: '模板 提示', param_b: '自己', param_c: '默认' },
      prompt: '模板 提示',
    });
    expect(mergeTemplateDraftValues('white', 'domestic', values, asNamed)).toBe(values);
  });

  test('is given up: its fields are free, their form hears of it, and what was typed stays', () => {
    saveFormDraft('detail', 'domestic', { param_b: '1' }, { param_b: '模板' });
    const form = aForm('<input name="param_b" readonly data-template-locked="true" data-template-value="x">');
    expect(formValues(form)).toMatchObject({ params: { param_b: 'x' }, locked: { param_b: 'x' } });
    const heard = vi.fn();
    form.addEventListener('input', heard);
    clearTemplateLocksForCurrentForm('detail', 'domestic');
    expect([control('param_b').readOnly, heard.mock.calls.length]).toEqual([false, 1]);
    expect(loadFormDraft('detail', 'domestic')).toEqual({ params: { param_b: '1' }, locked: {} });
  });
});

test('a bound field keeps what is typed, shows it again, and takes what a template says', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.body.appendChild(document.createElement('div'));
  const texts: string[] = [];
  const draw = async (page: 'white' | 'detail') => {
    const bound = { page, businessMode: 'domestic' } as const;
    const root = createRoot(place);
    await act(() =>
      root.render(
        <>
          <DraftBoundInput {...bound} label="名称" name="name" defaultValue="杯子" />
          <DraftBoundTextarea
            {...bound}
            label="要求"
            name="wish"
            onValueChange={(text) => texts.push(text)}
          />
        </>,
      ),
    );
    return root;
  };
  const type = (name: string, text: string) =>
    act(() => {
      const field = control(name);
      Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set?.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });

  const first = await draw('white');
  expect(control('name').value).toBe('杯子');
  await type('wish', '纯白');
  await act(() => first.unmount());
  const second = await draw('white');
  expect(control('wish').value).toBe('纯白');
  await act(() => notifyDraftFieldValue('wish', '模板'));
  expect([control('wish').value, control('name').value]).toEqual(['模板', '杯子']);
  expect(texts).toEqual(['纯白', '模板']);
  await act(() => second.unmount());
});
