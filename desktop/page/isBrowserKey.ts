type Press = Pick<KeyboardEvent, 'key' | 'keyCode' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>;

/** With Control: 0, + and -, also of the number pad, and the key that goes through the windows on macOS. */
const harmlessCodes = new Set([48, 187, 189, 96, 107, 109, 192]);
const [backspace, enter, home, left, right, deleteKey] = [8, 13, 36, 37, 39, 46];
const isLetter = (keyCode: number) => keyCode >= 65 && keyCode <= 90;

/**
 * Whether the browser may have a shortcut on this key. With a modifier only the keys for editing, zooming and closing
 * pass, since browsers differ in the others and get new ones. Compares key codes, as the browser does: unlike
 * characters, they are the same under a Cyrillic layout.
 */
export function isBrowserKey(press: Press, isMac: boolean): boolean {
  const { key, keyCode, shiftKey, altKey } = press;
  if (/^F\d+$/.test(key)) {
    // F4 closes windows and opens lists; Shift+F10 opens the page's own menus.
    return key !== 'F4' && !(key === 'F10' && shiftKey);
  }
  if (/^(Browser.+|Help|Find|New|Open|Print|Save)$/.test(key)) return true;
  if (isMac ? press.metaKey : press.ctrlKey) {
    // Codes below the digits move the caret, delete text and confirm.
    if (keyCode < 48) return shiftKey && (keyCode === backspace || keyCode === deleteKey);
    if (altKey) return true;
    if (harmlessCodes.has(keyCode)) return false;
    const letters = isMac ? 'ACHMQVWXZ' : 'ACVWXYZ';
    return !(shiftKey ? 'VWZ' : letters).includes(String.fromCharCode(keyCode));
  }
  // On macOS, Option types characters.
  if (altKey && !isMac) return isLetter(keyCode) || [enter, home, left, right].includes(keyCode);
  return shiftKey && key === 'Escape';
}
