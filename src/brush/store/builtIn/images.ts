const files = import.meta.glob<string>('../../../assets/brushes/*/*.png', {
  query: '?url&no-inline',
  import: 'default',
  eager: true,
});

/** URLs of the built-in pictures, by the paths that brushes use for them. */
export const brushImages: ReadonlyMap<string, string> = new Map(
  Object.entries(files).map(([file, url]) => [file.replace(/^.*\/brushes\//, 'assets/'), url]),
);

const inFolder = (folder: string) =>
  [...brushImages.keys()].filter((path) => path.startsWith(`assets/${folder}/`));

export const headPaths = [...inFolder('headImage'), ...inFolder('shapes')];
export const texturePaths = [
  ...inFolder('bgTexture'),
  ...inFolder('texture').toSorted((a, b) => a.localeCompare(b, 'zh', { numeric: true })),
];
