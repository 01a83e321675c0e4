import { useEffect, useEffectEvent, useState } from 'react';
import { applyCompactPortraitLock } from '../../core/device.ts';
import type { OpenCanvasAnswer } from '../../core/host/drawingPage.ts';
import { isPlainName } from '../../core/files.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { AppTopBar } from '../../ui/PageFrame.tsx';
import { openAnnouncement } from '../../ui/pageLinks.ts';
import { usePage } from '../../ui/PageStackView.tsx';
import { useLayout } from '../../ui/theme.ts';
import { previewPathOf } from '../documents/picture/preview.ts';
import styles from './NativeCanvasHostPage.module.css';
import { openNativeCanvas } from './nativeLaunch.ts';
import type { OpenProblem } from './openCanvas.ts';

interface NativeCanvasHostPageProps {
  readonly canvasId: string;
  readonly documentWidth: number;
  readonly documentHeight: number;
}

/** Opens the host's drawing page over itself, and closes when the user leaves that page. */
export function NativeCanvasHostPage({ canvasId, documentWidth, documentHeight }: NativeCanvasHostPageProps) {
  const page = usePage();
  const { isExpanded } = useLayout();
  const [problem, setProblem] = useState<string>();

  useEffect(() => {
    applyCompactPortraitLock(!isExpanded);
    return () => applyCompactPortraitLock(false);
  }, [isExpanded]);

  const leave = useEffectEvent((answer: OpenCanvasAnswer | OpenProblem) => {
    if ('problem' in answer) {
      setProblem(answer.problem);
      return;
    }
    page.close();
    if (answer.navigationTarget === 'aiGenerationInstructions') {
      void openAnnouncement('ZenvoAI生成说明', 'ai_generation_instructions');
    }
  });
  useEffect(() => {
    void openNativeCanvas(canvasId, { width: documentWidth, height: documentHeight }).then(leave);
  }, [canvasId, documentWidth, documentHeight]);

  return (
    <div className={styles.page}>
      {isPlainName(canvasId) && (
        <AppCachedImage
          url={previewPathOf(canvasId)}
          fit="contain"
          placeholder={null}
          errorBackground={null}
        />
      )}
      {problem && (
        <div className={styles.problem}>
          <AppTopBar transparent />
          <p>{problem}</p>
        </div>
      )}
    </div>
  );
}
