/*
 * Checks that the label's own leading blank survives, and that an absent or empty release version
 * gives way to the package version.
 */
import { expect, it } from 'vitest';
import { windowTitle } from './windowTitle';

it.each([
  ['正式版', { version: '2.2.37', releaseVersion: '2.2.037' }, 'Orvanta正式版 2.2.037'],
  [' V6 开发版', { version: '2.2.37', releaseVersion: '2.2.037' }, 'Orvanta V6 开发版 2.2.037'],
  ['开发版', { version: '2.2.37' }, 'Orvanta开发版 2.2.37'],
  ['开发版', { version: '2.2.37', releaseVersion: '' }, 'Orvanta开发版 2.2.37'],
])('%s %o: %s', (label, manifest, title) => {
  expect(windowTitle(label, manifest)).toBe(title);
});
