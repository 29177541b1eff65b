import type { Route } from '../http/Call';
import { text } from '../http/read';
import { uploadRoutes } from '../routes/uploads';

/** The upload's two steps under another prefix. There the kind is optional, and the object key alone names an upload. */
export const uploadAliases = (prefix: string): Route[] =>
  uploadRoutes
    .filter(({ path }) => /\/(prepare|complete)$/.test(path))
    .map((route) => ({
      ...route,
      open: false,
      path: route.path.replace('/client', prefix),
      handle(call) {
        const uploadId = text(call.body.objectKey, call.body.object_key).split('/').at(-1);
        return route.handle({ ...call, body: { kind: 'video', uploadId, ...call.body } });
      },
    }));
