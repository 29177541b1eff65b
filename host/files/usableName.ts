const deviceName = /^(?:CON|PRN|AUX|NUL|(?:COM|LPT)[1-9¹²³])(?= *(?:\.|$))/i;

/**
 * A complete file or folder name that the system's file manager can handle. Windows reserves device names, with any
 * extension, and drops trailing dots and spaces. All other names stay unchanged.
 */
export function usableName(name: string, platform: string = process.platform): string {
  if (platform !== 'win32') return name;
  return name.replace(deviceName, '$&_').replace(/[. ]$/, '_');
}

/**
 * A whole path as Windows programs read it. Node.js takes it literally, and would make a folder named "12 oz." that no
 * other program can open.
 */
export const reachablePath = (path: string, platform: string = process.platform): string =>
  platform === 'win32' ? path.replace(/(?<=[^\\])[. ]+(?=\\|$)/g, '') : path;
