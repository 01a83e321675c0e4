const files = import.meta.glob<string>('../../../assets/brushes/*/*.png', {
  query: '?url&no-inline',
  import: 'default',
  eager: true,
});

/** The pictures that come with the app, from the path that brushes name them with to their address. */
export const brushImages: ReadonlyMap<string, string> = new Map(
  Object.entries(files).map(([file, url]) => [file.replace(/^.*\/brushes\//, 'assets/'), url]),
);

const inFolder = (folder: string) =>
  [...brushImages.keys()].filter((path) => path.startsWith(`assets/${folder}/`));

/** What the library offers as heads, and as textures. */
export const headPaths = [...inFolder('headImage'), ...inFolder('shapes')];
export const texturePaths = [
  ...inFolder('bgTexture'),
  ...inFolder('texture').toSorted((a, b) => a.localeCompare(b, 'zh', { numeric: true })),
];
