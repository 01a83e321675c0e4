import { useRef, useState, type ReactNode } from 'react';
import { MdAdd, MdArrowBack } from 'react-icons/md';
import type { Argb } from '../../core/color.ts';
import { FloatingPanel, PanelButton, usePanelsAreSheets } from '../../ui/FloatingPanel.tsx';
import { ColorPicker } from '../controls/ColorPicker.tsx';
import { useHeldValue } from './heldValue.ts';
import { LayerList } from './LayerList.tsx';
import { LayerMenu } from './LayerMenu.tsx';
import styles from './LayerPanel.module.css';
import type { LayerActions, PanelBackground, PanelLayer } from './panelLayers.ts';
import { usePressElsewhere } from './pressElsewhere.ts';

interface LayerPanelProps {
  /** Top first. */
  readonly layers: readonly PanelLayer[];
  readonly selectedId: string | undefined;
  readonly background: PanelBackground;
  /** 44 pixels wide and high. */
  readonly thumbnail: (layer: PanelLayer) => ReactNode;
  readonly actions: LayerActions;
  readonly isPinned: boolean;
  readonly onTogglePinned: () => void;
  readonly onClose: () => void;
  /** Called before anything in the panel reacts to a touch. */
  readonly onPress?: () => void;
}

export function LayerPanel(props: LayerPanelProps) {
  const { layers, selectedId, background, thumbnail, actions, onPress, ...panel } = props;
  const isSheet = usePanelsAreSheets();
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  const [renamedId, setRenamedId] = useState<string>();
  const [isOnBackground, setIsOnBackground] = useState(false);
  /** The menu's distance from the top of the panel. */
  const [menuTop, setMenuTop] = useState(0);
  const group = useRef<HTMLDivElement>(null);
  usePressElsewhere(group, isMenuOpen, () => setIsMenuOpen(false));
  const selected = layers.find(({ id }) => id === selectedId);
  const menu = isMenuOpen && selected && !isOnBackground && (
    <LayerMenu
      key={selected.id}
      layer={selected}
      isLowest={selected === layers.at(-1)}
      actions={actions}
      onRename={() => {
        setIsMenuOpen(false);
        setRenamedId(selected.id);
      }}
      onDone={() => setIsMenuOpen(false)}
    />
  );

  const list = (
    <LayerList
      layers={layers}
      selectedId={selectedId}
      background={background}
      thumbnail={thumbnail}
      actions={actions}
      renamedId={renamedId}
      onRenamed={() => setRenamedId(undefined)}
      onTap={(id, top) => {
        setRenamedId(undefined);
        setMenuTop(top);
        setIsMenuOpen(id === selectedId && !isMenuOpen);
        if (id !== selectedId) actions.select(id);
      }}
      onDrag={() => setIsMenuOpen(false)}
      onBackground={() => setIsOnBackground(true)}
      isMenuOpen={isMenuOpen}
      menu={isSheet && menu}
    />
  );
  const create = actions.create && !isOnBackground ? actions.create : undefined;
  return (
    <div
      ref={group}
      className={styles.group}
      data-pinned={panel.isPinned || undefined}
      onPointerDownCapture={onPress}
    >
      {!isSheet && menu && (
        <div className={styles.beside}>
          <i style={{ flexBasis: menuTop }} />
          {menu}
        </div>
      )}
      <FloatingPanel
        title={isOnBackground ? '背景颜色' : '图层'}
        width={panel.isPinned ? 240 : 360}
        {...panel}
        actions={
          <PanelButton label="新建图层" onTap={create}>
            <MdAdd />
          </PanelButton>
        }
      >
        {isOnBackground ? (
          <BackgroundColor
            color={background.color}
            onChange={(color, isEnded) => actions.changeBackground({ color }, isEnded)}
            onBack={() => setIsOnBackground(false)}
          />
        ) : (
          list
        )}
      </FloatingPanel>
    </div>
  );
}

interface BackgroundColorProps {
  readonly color: Argb;
  readonly onChange: (color: Argb, isEnded: boolean) => void;
  readonly onBack: () => void;
}

function BackgroundColor({ color, onChange, onBack }: BackgroundColorProps) {
  const [shown, change, end] = useHeldValue(color, onChange);
  return (
    <div className={styles.background}>
      <button className={styles.back} onClick={onBack}>
        <MdArrowBack /> 返回
      </button>
      <ColorPicker color={shown} onChange={change} onEnd={end} />
    </div>
  );
}
