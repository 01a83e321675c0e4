import { useEffect, useEffectEvent, type RefObject } from 'react';

/**
 * Calls once for each `subject` when more than half of an element has been on the screen for some milliseconds.
 * What lies in a hidden tab or under another page isn't seen.
 */
export function useExposure(
  element: RefObject<Element | null>,
  subject: string,
  onSeen: () => void,
  stay = 0,
): void {
  const seen = useEffectEvent(onSeen);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const observer = new IntersectionObserver(
      (changes) => {
        clearTimeout(timer);
        if (changes.at(-1)!.intersectionRatio < 0.5) return;
        timer = setTimeout(() => {
          observer.disconnect();
          seen();
        }, stay);
      },
      { threshold: 0.5 },
    );
    observer.observe(element.current!);
    return () => {
      clearTimeout(timer);
      observer.disconnect();
    };
  }, [element, subject, stay]);
}
