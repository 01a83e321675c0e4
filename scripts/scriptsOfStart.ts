import { readFile } from 'node:fs/promises';
import type { Plugin } from 'vite';

/* What makes the scripts of the first screen smaller, and has them work while they are on their way. */

const iconModule = 'react-icons/md';

/** Each icon as a module of its own. Together they would all come with the first screen, which shows a few. */
export function singleIcons(): Plugin {
  const icons = new Map<string, string>();
  const prefix = `\0${iconModule}/`;
  return {
    name: 'single-icons',
    apply: 'build',
    enforce: 'pre',
    async buildStart() {
      const file = await this.resolve(iconModule);
      for (const text of (await readFile(file!.id, 'utf8')).split(/^(?=export function)/m)) {
        icons.set(/\w+(?= ?\()/.exec(text)?.[0] ?? '', text);
      }
    },
    transform: {
      filter: { code: iconModule },
      handler: (code) =>
        code.replaceAll(/import \{([^}]+)\} from 'react-icons\/md';/g, (_, names: string) =>
          Array.from(names.matchAll(/\w+/g), ([name]) => `import { ${name} } from '${prefix}${name}';`).join(
            '',
          ),
        ),
    },
    resolveId: (id) => (id.startsWith(prefix) ? id : undefined),
    load: (id) =>
      id.startsWith(prefix)
        ? `import { GenIcon } from 'react-icons/lib';${icons.get(id.slice(prefix.length))!}`
        : undefined,
  };
}

/** Runs a small script of its own as soon as it is there, while the browser still reads the large ones. */
export const readAhead = (file: string, page: string): Plugin => ({
  name: 'read-ahead',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(_, { path, bundle }) {
      const script = Object.values(bundle!).find(
        (part) => part.type === 'chunk' && part.facadeModuleId?.endsWith(file),
      );
      if (path !== page) return [];
      return [
        {
          tag: 'script',
          attrs: { type: 'module', async: true, src: `/${script!.fileName}` },
          injectTo: 'head-prepend',
        },
      ];
    },
  },
});
