// @vitest-environment happy-dom
import { Image } from 'lucide-react';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { PictureField } from './formFields';

test('a file of another type is left to the studio, which says what it needs', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.createElement('div');
  const root = createRoot(place);
  const onFile = vi.fn();
  const field = { title: '商品图识别', note: '', url: '', icon: Image, disabled: false, onFile };
  await act(async () => root.render(<PictureField {...field} />));
  const chooser = place.querySelector('input');
  const file = new File(['x'], '报价.pdf', { type: 'application/pdf' });
  Object.defineProperty(chooser, 'files', { value: [file] });
  await act(async () => chooser?.dispatchEvent(new Event('change', { bubbles: true })));
  expect(onFile).toHaveBeenCalledWith(file);
  await act(async () => root.unmount());
});
