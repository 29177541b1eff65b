/** `--remote-debugging-port=N`, by which tests reach the real window; 0 takes any free port. */
export function debuggingPort(commandLine: readonly string[]): number | undefined {
  const option = /^--remote-debugging-port=(\d+)$/;
  const port = commandLine.map((argument) => option.exec(argument)?.[1]).find(Boolean);
  return port === undefined ? undefined : Number(port);
}
