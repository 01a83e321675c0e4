import { useEffect, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import '../../../src/ui/theme.css';
import { layerBlends } from '../../../src/core/pixels/blend.ts';
import type { Snapshot } from '../../../src/core/drawing/engine.ts';
import { builtInGroups } from '../../../src/brush/store/builtIn.ts';
import { Engine } from '../index.ts';
import styles from './canvas.module.css';

/* A canvas for trying the engine. `npm run engine` opens it. */

const engine = new Engine();
const { document: page, layers, brush } = engine.tools;
const side = Number(new URLSearchParams(location.search).get('side') ?? 2048);
Object.assign(globalThis, { engine });

async function open(): Promise<void> {
  await page.create(side, side);
  await layers.createLayer();
  await page.start();
}
const opened = open();

const brushes = builtInGroups.flatMap((group) =>
  group.brushes.map(({ title, settings }) => ({ name: `${group.title} ${title}`, properties: settings })),
);

function Workbench() {
  const view = useRef<HTMLDivElement>(null);
  const [chosen, setChosen] = useState(brushes[0]!);
  const [size, setSize] = useState(24);
  const [opacity, setOpacity] = useState(1);
  const [color, setColor] = useState('#20304a');
  const [erases, setErases] = useState(false);
  const [snapshot, setSnapshot] = useState<Snapshot>();

  useEffect(() => {
    const attached = engine.attach(view.current!);
    const refresh = () => void opened.then(() => page.snapshot()).then(setSnapshot);
    refresh();
    const stop = engine.onEvent(({ type }) => {
      if (type === 'undoRedoChanged' || type === 'layerSelected') refresh();
      if (type === 'twoFingerTap') void page.undo();
    });
    const press = (event: KeyboardEvent) => {
      if (event.key === 'z' && (event.ctrlKey || event.metaKey))
        void (event.shiftKey ? page.redo() : page.undo());
    };
    addEventListener('keydown', press);
    return () => {
      attached.detach();
      stop();
      removeEventListener('keydown', press);
    };
  }, []);

  useEffect(() => {
    const properties = { ...chosen.properties, currentSize: size, opacity };
    void brush.choose({ properties, erases, hasNewImages: true });
  }, [chosen, size, opacity, erases]);

  useEffect(() => {
    const channels = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));
    void brush.setColor(channels as [number, number, number]);
  }, [color]);

  const active = snapshot?.layers.find(({ layer }) => layer.id === snapshot.activeId)?.layer;
  return (
    <div className={styles.page}>
      <div ref={view} className={styles.view} />
      <div className={styles.panel}>
        <div className={styles.row}>
          <button aria-pressed={!erases} onClick={() => setErases(false)}>
            画笔
          </button>
          <button aria-pressed={erases} onClick={() => setErases(true)}>
            橡皮
          </button>
          <input
            type="color"
            aria-label="颜色"
            value={color}
            onChange={(event) => setColor(event.target.value)}
          />
        </div>
        <select
          aria-label="笔刷"
          value={chosen.name}
          onChange={(event) => {
            const next = brushes.find(({ name }) => name === event.target.value)!;
            setChosen(next);
            setSize(Number(next.properties['currentSize'] ?? 64));
          }}
        >
          {brushes.map(({ name }) => (
            <option key={name}>{name}</option>
          ))}
        </select>
        <Slider label="大小" value={size} most={400} onChange={setSize} />
        <Slider label="不透明" value={opacity} most={1} onChange={setOpacity} />
        <div className={styles.row}>
          <button onClick={() => void page.undo()}>撤销</button>
          <button onClick={() => void page.redo()}>重做</button>
          <button onClick={() => void layers.createLayer(snapshot?.activeId)}>新图层</button>
          {active && <button onClick={() => void layers.copyLayer(active.id)}>复制</button>}
          {active && <button onClick={() => void layers.clearLayer(active.id)}>清空</button>}
          {active && <button onClick={() => void layers.deleteLayers([active.id])}>删除</button>}
        </div>
        {active && (
          <>
            <Slider
              label="图层"
              value={active.opacity}
              most={1}
              onChange={(value) => void layers.setLayerOpacity(active.id, value, 'live')}
            />
            <select
              aria-label="混合模式"
              value={active.blend}
              onChange={(event) => void layers.setLayerBlend(active.id, Number(event.target.value))}
            >
              {Object.entries(layerBlends).map(([name, code]) => (
                <option key={code} value={code}>
                  {name}
                </option>
              ))}
            </select>
          </>
        )}
        {snapshot?.layers.toReversed().map(({ layer }) => (
          <div key={layer.id} className={styles.layer}>
            <input
              type="checkbox"
              aria-label={`显示${layer.name}`}
              checked={!layer.isHidden}
              onChange={() => void layers.setLayerHidden(layer.id, !layer.isHidden)}
            />
            <button
              aria-pressed={layer.id === snapshot.activeId}
              onClick={() => void layers.switchToLayer(layer.id)}
            >
              {layer.name}
            </button>
          </div>
        ))}
        <a href="./sheet.html">Sheet of brushes</a>
      </div>
    </div>
  );
}

function Slider({ label, value, most, onChange }: SliderProps) {
  return (
    <label>
      {label}
      <input
        type="range"
        min={most === 1 ? 0.01 : 1}
        max={most}
        step={most === 1 ? 0.01 : 1}
        value={value}
        onChange={(event) => onChange(Number(event.target.value))}
      />
    </label>
  );
}

interface SliderProps {
  readonly label: string;
  readonly value: number;
  readonly most: number;
  readonly onChange: (value: number) => void;
}

createRoot(document.querySelector('#root')!).render(<Workbench />);
