import { dirname, join, relative } from 'node:path';

/*
 * Which folder may import from which. Code imports from the folders before its own; a lower layer reaches a higher one
 * through a hook that app/main.tsx sets.
 */

/** Folders of src/, the lowest first; those on one line don't know each other. */
const layers = [
  ['core'],
  ['data'],
  ['ui'],
  ['account'],
  ['media'],
  ['community', 'ai'],
  ['engine'],
  ['brush'],
  ['canvas'],
  ['features'],
  ['app'],
];

/** What only the interface may know. */
const belowViews = new Set(['core', 'data']);

/** The engine knows the core alone; the host's pages show plain views, too. The workbench shows what it likes. */
const openToEngine = new Set(['core']);
const openToHost = new Set(['core', 'ui', 'media', 'brush', 'canvas']);

const root = join(import.meta.dirname, '../..');

function placeOf(path) {
  const [program, layer, feature] = relative(root, path).split('/');
  return { program, layer, feature, rank: layers.findIndex((names) => names.includes(layer)) };
}

function faultOf(from, to) {
  if (from.program === 'service') {
    return to.program === 'src' || to.program === 'host'
      ? 'The service and the app only share HTTP.'
      : undefined;
  }
  if (from.program === 'host') {
    const isEngine = from.layer === 'engine' && from.feature !== 'workbench';
    const open = isEngine ? openToEngine : openToHost;
    const isOpen = to.program === 'src' ? to.rank < 0 || open.has(to.layer) : to.program !== 'service';
    if (isOpen) return undefined;
    return isEngine
      ? 'The engine knows src/core alone.'
      : 'The host knows src/core and plain views, and talks to the app over its channels.';
  }
  if (from.program !== 'src' || from.rank < 0) return undefined;
  if (to.program === 'host' || to.program === 'service')
    return 'Only the entry files know what stands in for a host or a service.';
  if (from.layer === 'features' && to.layer === 'features' && from.feature !== to.feature) {
    return "No feature imports another: what two of them need moves down a layer, another's page is opened by its location.";
  }
  const isAbove = to.rank > from.rank || (to.rank === from.rank && to.layer !== from.layer);
  return isAbove
    ? `${from.layer} lies below ${to.layer}, or beside it: ${layers.map((names) => names.join(', ')).join(' < ')}.`
    : undefined;
}

const order = {
  create(context) {
    const file = context.filename;
    // Tests, and what helps them (`testPage.tsx`), put all together.
    if (/\.test\.tsx?$|\/test[A-Z]\w*\.tsx?$/.test(file)) return {};
    const from = placeOf(file);
    const check = (source) => {
      if (typeof source?.value !== 'string') return;
      if (source.value.startsWith('react') && from.program === 'src' && belowViews.has(from.layer)) {
        context.report({ node: source, message: 'Nothing below a view knows React.' });
      }
      if (!source.value.startsWith('.')) return;
      const message = faultOf(from, placeOf(join(dirname(file), source.value)));
      if (message) context.report({ node: source, message });
    };
    return {
      ImportDeclaration: ({ source }) => check(source),
      ImportExpression: ({ source }) => check(source),
      ExportNamedDeclaration: ({ source }) => check(source),
      ExportAllDeclaration: ({ source }) => check(source),
    };
  },
};

export default { meta: { name: 'layers' }, rules: { order } };
