import { readFile } from 'node:fs/promises';
import type { Plugin } from 'vite';

/* Vite plugins that make the app start faster. */

const iconModule = 'react-icons/md';

/** Splits the icon library into one module per icon. Otherwise the first screen would load every icon of the app. */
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

/** Loads this entry first, so that it runs while the browser is still parsing the large scripts. */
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
