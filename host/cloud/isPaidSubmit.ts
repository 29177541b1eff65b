/** The last segment of every service path to which a POST can cost points. */
const PAID_ACTION =
  /\/(?:submit|generate|rewrite|analyze(?:-\w+)?|breakdown-video|transcribe|confirm|tasks|run|hidden\/query)\/?$/;

export const isPaidSubmit = (method: string, url: URL): boolean =>
  method.toUpperCase() === 'POST' && PAID_ACTION.test(url.pathname);

/** The posts that may be repeated at another address: a redirect can come after the service has accepted a request. */
const REPEATABLE_POST = /\/(?:login|quote|estimate|upload\/(?:prepare|complete))\/?$/;

export const followsRedirects = (method: string, url: URL): boolean =>
  method.toUpperCase() !== 'POST' || REPEATABLE_POST.test(url.pathname);
