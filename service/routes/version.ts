/*
 * Tells a client whether a newer version is offered and serves the file to download for it. The
 * advertised size and hash are taken from the same buffer that is sent, so they match unless a
 * scenario orders a wrong or missing one.
 */
import { createHash } from 'node:crypto';
import { alreadySent, type Call, type Route } from '../http/Call';
import { text } from '../http/read';
import { orderedValue } from '../scenarios/ScenarioBook';

/** Stands in for an installer: the start of a Windows program, and nothing that would run. */
const installer = Buffer.concat([Buffer.from('MZ'), Buffer.alloc(256 * 1024, 'practice ')]);
const digest = createHash('sha256').update(installer).digest('hex');
/**
 * A well-formed hash that does not fit the installer's bytes, for the `wrongDigest` order.
 */
const otherDigest = createHash('sha256').update('another installer').digest('hex');
const installerPath = '/downloads/orvanta-setup.exe';

export const versionRoutes: Route[] = [
  {
    method: 'GET',
    path: '/client/app/version',
    form: 'wrappable',
    open: true,
    kind: 'version',
    handle: version,
  },
  {
    method: 'GET',
    path: installerPath,
    form: 'bare',
    open: true,
    // The handler sends the bytes itself and returns `alreadySent` to say that no other answer is
    // due.
    handle({ reply }) {
      reply.type('application/octet-stream').header('content-length', installer.length).send(installer);
      return alreadySent;
    },
  },
];

function version(call: Call) {
  // Null means that no update is offered, and the client then gets its own version back as the
  // latest.
  const offer = orderedValue(call, 'updateOffered');
  // A client that names no version counts as `0.0.0` and is offered `0.0.1`; `1.4.09` would be
  // offered `1.4.10`.
  const current = text(call.query.currentVersion) || '0.0.0';
  return {
    latestVersion: offer === null ? current : nextVersion(current),
    downloadUrl: `${call.state.origin}${installerPath}`,
    forceUpdate: offer === 'forced',
    sha256: offer === 'noDigest' ? '' : offer === 'wrongDigest' ? otherDigest : digest,
    size: installer.length + (offer === 'wrongSize' ? 1 : 0),
    title: offer === null ? '已是最新版本' : '新版本',
    changelog: offer === null ? '' : '生成更快，保存更稳。',
  };
}

/** The last number counted up by one, with as many digits as it had. */
const nextVersion = (current: string) =>
  current.replace(/\d+(?=\D*$)/, (last) => String(Number(last) + 1).padStart(last.length, '0'));
