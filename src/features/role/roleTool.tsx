import { useState } from 'react';
import { useDrawing, type DeskTool } from '../../canvas/desk/tool.ts';
import { RoleCocreateSessionRepository } from '../../community/roles/cocreateSessions.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import styles from './roleTool.module.css';

/** Shows the role beside a canvas that was created to draw it. */
export const roleTool: DeskTool = { name: 'role', Controls };

function Controls() {
  const { canvasId } = useDrawing().document;
  const [session] = useState(() => RoleCocreateSessionRepository.sessionForCanvas(canvasId));
  const [isLarge, setIsLarge] = useState(true);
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
