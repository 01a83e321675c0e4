import { useLayoutEffect } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { container, Controller, controllerProvider } from '../../src/core/state.ts';
import { useSelected } from '../../src/ui/hooks.ts';

/** A list of cards that show their likes, as a feed does. */
const count = 1000;
const ids = Array.from({ length: count }, (_, id) => id);

class Likes extends Controller<Readonly<Record<number, number>>> {
  override build(): Readonly<Record<number, number>> {
    return {};
  }

  like(id: number): void {
    this.state = { ...this.state, [id]: (this.state[id] ?? 0) + 1 };
  }
}

const likesProvider = controllerProvider('likes', () => new Likes());
let drawn = 0;

function Card({ id }: { readonly id: number }) {
  const likes = useSelected(likesProvider, (all) => all[id] ?? 0);
  useLayoutEffect(() => {
    drawn += 1;
  });
  return (
    <li>
      作品 {id}，{likes} 个赞
    </li>
  );
}

flushSync(() => {
  createRoot(document.querySelector('#root')!).render(
    <ul>
      {ids.map((id) => (
        <Card key={id} id={id} />
      ))}
    </ul>,
  );
});

/** How long a like takes until the page shows it, and how many cards were drawn for it. */
function like(id: number): { readonly time: number; readonly drawn: number } {
  drawn = 0;
  const start = performance.now();
  flushSync(() => container.controller(likesProvider).like(id));
  return { time: performance.now() - start, drawn };
}

Object.assign(window, { likes: ids.map(like) });
