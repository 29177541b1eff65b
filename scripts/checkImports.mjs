// Keeps imports pointing down and free of circles. Usage: node scripts/checkImports.mjs
// Calls past the service client and writes past the file functions are refused in biome.json.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseSync } from 'vite';
import { projectRoot } from './projectRoot.mjs';

/** What each part of the project may import besides itself. */
const parts = {
  contracts: {
    may: [],
    advice: 'Contracts are plain rules: pass the value in, or move the rule to its user.',
  },
  desktop: { may: [], advice: 'The shell knows nothing of the product: let the host pass it in.' },
  host: { may: ['contracts', 'desktop'], advice: 'What host and pages share belongs into contracts/.' },
  pages: { may: ['contracts'], advice: 'What pages and host share belongs into contracts/.' },
  service: {
    may: [],
    advice: 'The practice service stands for another company: it shares no code with the client.',
  },
};

/**
 * The layers inside a folder, the lowest first. Folders on one layer don't import each other.
 * @type {Record<string, string[][]>}
 */
const layers = {
  host: [
    ['files'],
    ['bridge', 'cloud'],
    ['results'],
    ['assets'],
    ['video', 'pose', 'hot-collector'],
    ['agents'],
    ['start'],
  ],
  pages: [
    ['ui', 'base'],
    ['api'],
    ['tasks'],
    ['library'],
    ['forms'],
    ['templates'],
    ['account', 'image', 'product', 'ecommerce-set', 'video', 'pose', 'digital-human', 'hot-collector'],
    ['canvas', 'agents', 'history'],
    ['workbench'],
  ],
  'pages/canvas': [
    ['geometry', 'layout'],
    ['document'],
    ['models'],
    ['media'],
    ['runs'],
    ['store'],
    ['video'],
    ['editor'],
    ['commands'],
    ['cards'],
    ['board'],
    ['inspector', 'panels'],
    ['screen', 'list'],
  ],
  'pages/tasks': [
    ['records'],
    ['pose-receipts'],
    ['saving'],
    ['generation-v2', 'legacy'],
    ['replay'],
    ['recovery', 'cards'],
    ['story', 'testing'],
  ],
};

/** The context names what the cloud offers, and the cloud registers its channels at the context. */
const acquainted = ['host/bridge', 'host/cloud'];

/**
 * @param {string} from path of the importing file, from the project's folder
 * @param {string} to
 * @returns {string | null} why the import is refused, and where the thing belongs
 */
export function refusalOf(from, to) {
  const [part = '', subject = ''] = from.split('/');
  const [otherPart = '', otherSubject = ''] = to.split('/');
  // Tests may look at both sides; the project's own files, such as package.json, belong to everybody.
  if (!(part in parts) || !to.includes('/') || /\.test\.tsx?$/.test(from)) return null;
  const { may, advice } = parts[/** @type {keyof typeof parts} */ (part)];
  if (part !== otherPart) return may.includes(/** @type {never} */ (otherPart)) ? null : advice;

  if (acquainted.includes(`${part}/${subject}`) && acquainted.includes(`${part}/${otherSubject}`))
    return null;
  return layerRefusal(subject === otherSubject ? `${part}/${subject}` : part, from, to);
}

/**
 * @param {string} root the folder that contains both files
 * @param {string} from
 * @param {string} to
 */
function layerRefusal(root, from, to) {
  const order = layers[root];
  const folderOf = (/** @type {string} */ path) => path.slice(root.length + 1).split('/')[0] ?? '';
  const [folder, otherFolder] = [folderOf(from), folderOf(to)];
  if (!order || folder === otherFolder || !from.includes('/', root.length + 1)) return null;
  const layerOf = (/** @type {string} */ name) => order.findIndex((layer) => layer.includes(name));
  const [layer, otherLayer] = [layerOf(folder), layerOf(otherFolder)];
  if (layer === -1) return `Give ${root}/${folder} its layer in scripts/checkImports.mjs.`;
  if (otherLayer !== -1 && otherLayer < layer) return null;
  const below = order.slice(0, Math.min(layer, otherLayer === -1 ? layer : otherLayer)).flat();
  const homes = below.map((name) => `${root}/${name}`).reverse();
  return `What both need moves down: into ${[...homes, 'contracts'].join(', ')}; or the caller passes it in.`;
}

/** @returns {Map<string, { to: string, line: number, typeOnly: boolean }[]>} the project's files and what they import */
function readImports() {
  const files = Object.keys(parts).flatMap((part) =>
    readdirSync(join(projectRoot, part), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name))
      .map((entry) => relative(projectRoot, join(entry.parentPath, entry.name)).split(sep).join('/')),
  );
  const known = new Set(files);
  return new Map(
    files.map((file) => {
      const source = readFileSync(join(projectRoot, file), 'utf8');
      const { module } = parseSync(file, source);
      const found = [
        ...module.staticImports.map(({ moduleRequest, entries }) => ({
          ...moduleRequest,
          typeOnly: entries.length > 0 && entries.every((entry) => entry.isType),
        })),
        ...module.staticExports.flatMap(({ entries }) =>
          entries.flatMap((entry) =>
            entry.moduleRequest ? [{ ...entry.moduleRequest, typeOnly: entry.isType }] : [],
          ),
        ),
        ...module.dynamicImports.map(({ moduleRequest: { start, end } }) => ({
          ...{ value: source.slice(start + 1, end - 1), start },
          typeOnly: true,
        })),
      ];
      const imports = found.flatMap(({ value, start, typeOnly }) => {
        if (!value.startsWith('.')) return [];
        const path = join(dirname(file), value.replace(/\?.*/, '')).split(sep).join('/');
        const to = [path, `${path}.ts`, `${path}.tsx`].find((name) => known.has(name)) ?? path;
        return [{ to, line: source.slice(0, start).split('\n').length, typeOnly }];
      });
      return [file, imports];
    }),
  );
}

/**
 * Imports of types alone, and those that wait for their use, load nothing: they close no circle.
 * @param {ReturnType<typeof readImports>} imports
 */
function findCircles(imports) {
  /** @type {string[][]} */
  const circles = [];
  /** @type {Set<string>} */
  const done = new Set();
  const visit = (/** @type {string} */ file, /** @type {string[]} */ path) => {
    if (path.includes(file)) return void circles.push([...path.slice(path.indexOf(file)), file]);
    if (done.has(file)) return;
    for (const { to, typeOnly } of imports.get(file) ?? []) if (!typeOnly) visit(to, [...path, file]);
    done.add(file);
  };
  for (const file of imports.keys()) visit(file, []);
  return circles;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const imports = readImports();
  const refusals = [...imports].flatMap(([file, entries]) =>
    entries.flatMap(({ to, line }) => {
      const refusal = refusalOf(file, to);
      return refusal ? [`${file}:${line} imports ${to}\n  ${refusal}`] : [];
    }),
  );
  const circles = findCircles(imports).map(
    (circle) =>
      `${circle.join('\n  imports ')}\n  A circle: move what they share into a file that imports neither.`,
  );
  for (const problem of [...refusals, ...circles]) console.error(`${problem}\n`);
  process.exitCode = refusals.length + circles.length > 0 ? 1 : 0;
}
