/** The last segment of every service path to which a POST can cost points. */
const PAID_ACTION =
  /\/(?:submit|generate|rewrite|analyze(?:-\w+)?|breakdown-video|transcribe|confirm|tasks|run|hidden\/query)\/?$/;

export const isPaidSubmit = (method: string, url: URL): boolean =>
  method.toUpperCase() === 'POST' && PAID_ACTION.test(url.pathname);
