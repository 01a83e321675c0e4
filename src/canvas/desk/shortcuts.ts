import { useEffect, useEffectEvent, useRef } from 'react';
import { usePage } from '../../ui/PageStackView.tsx';

/** What keys do, by their names with the modifiers before them: "mod+shift+z". Mod is the command key on a Mac. */
type Shortcuts = Readonly<Record<string, (() => void) | undefined>>;

/** Keys that do something while they are held. */
type HeldKeys = Readonly<Record<string, (isHeld: boolean) => void>>;

/** For people with a keyboard. A field that is typed in keeps its keys, and so does the page above. */
export function useShortcuts(shortcuts: Shortcuts, held: HeldKeys = {}): void {
  const page = usePage();
  /** Somebody goes from button to button with the keys, and presses them with the space bar. */
  const isTabbing = useRef(false);
  const press = useEffectEvent((event: KeyboardEvent) => {
    const target = event.target as Element;
    const key = event.key.toLowerCase();
    if (key === 'tab') isTabbing.current = true;
    const isTyping = target.matches('input:not([type="range"]), textarea');
    const isPressing = isTabbing.current && [' ', 'enter'].includes(key) && target.matches('button');
    if (page.stack.top !== page || isTyping || isPressing) return;
    const isCommand = event.ctrlKey || event.metaKey;
    const hold = isCommand ? undefined : held[key];
    if (hold) {
      event.preventDefault();
      if (!event.repeat) hold(true);
      return;
    }
    const name = [isCommand && 'mod', event.shiftKey && 'shift', key];
    const act = shortcuts[name.filter(Boolean).join('+')];
    if (!act) return;
    event.preventDefault();
    act();
  });
  const release = useEffectEvent((event: KeyboardEvent) => held[event.key.toLowerCase()]?.(false));
  // Keys that are let go elsewhere are never heard of.
  const forget = useEffectEvent(() => {
    for (const hold of Object.values(held)) hold(false);
  });
  useEffect(() => {
    const [down, up, blur] = [
      (event: KeyboardEvent) => press(event),
      (event: KeyboardEvent) => release(event),
      () => forget(),
    ];
    const point = () => (isTabbing.current = false);
    addEventListener('pointerdown', point, { capture: true });
    addEventListener('keydown', down);
    addEventListener('keyup', up);
    addEventListener('blur', blur);
    return () => {
      removeEventListener('pointerdown', point, { capture: true });
      removeEventListener('keydown', down);
      removeEventListener('keyup', up);
      removeEventListener('blur', blur);
    };
  }, []);
}
