import { useState } from 'react';
import { placeDocument } from '../../canvas/desk/placeDocument.ts';
import { useDrawing, type DeskTool } from '../../canvas/desk/tool.ts';
import { RoleCocreateSessionRepository } from '../../community/roles/cocreateSessions.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { currentLayout } from '../../ui/theme.ts';
import styles from './roleTool.module.css';

/** Shows the role beside a canvas that was created to draw it. */
export const roleTool: DeskTool = { name: 'role', Controls };

/** In pixels, with its distance from the edges. Must match the style sheet. */
const largest = { left: 264, top: 212 };

/** Whether the large picture would cover a corner of the canvas. */
function isInTheWay(document: Size): boolean {
  const layout = currentLayout();
  const { x, y, width } = placeDocument(layout, document);
  const height = (width * document.height) / document.width;
  return layout.isExpanded && x - width / 2 < largest.left && y + height / 2 > layout.height - largest.top;
}

function Controls() {
  const { document } = useDrawing();
  const [session] = useState(() => RoleCocreateSessionRepository.sessionForCanvas(document.canvasId));
  const [isLarge, setIsLarge] = useState(() => !isInTheWay(document));
  if (!session?.referenceAsset) return null;
  return (
    <button
      className={styles.role}
      aria-label={isLarge ? '缩小角色图' : '放大角色图'}
      aria-expanded={isLarge}
      onClick={() => setIsLarge(!isLarge)}
    >
      <AppCachedImage url={session.referenceAsset} decodeWidth={480} fit="contain" placeholder={null} />
    </button>
  );
}
