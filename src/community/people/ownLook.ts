import { authControllerProvider, currentUserIdProvider } from '../../account/session/authController.ts';
import { Controller, controllerProvider } from '../../core/state.ts';
import { useSelected } from '../../ui/hooks.ts';

/** How somebody is recognised. */
interface Look {
  readonly nickname: string | null;
  readonly avatar: string | null;
}

/** How the signed-in person looks, once that has changed: whatever was loaded before still has the old name and picture. */
class OwnLookController extends Controller<(Look & { readonly id: number }) | undefined> {
  override build(): undefined {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.listen(authControllerProvider, ({ value: now }, before) => {
      const [user, last] = [now?.user, before?.value?.user];
      if (!user || user.id !== last?.id) return;
      const { id, nickname, avatar } = user;
      if (nickname !== last.nickname || avatar !== last.avatar) this.state = { id, nickname, avatar };
    });
    return undefined;
  }
}

const ownLookProvider = controllerProvider('ownLookProvider', () => new OwnLookController());

/** The name and the picture of somebody of whom a list or a page tells. */
export function useLook(userId: number, told: Look): Look {
  return useSelected(ownLookProvider, (own) => (own?.id === userId ? own : undefined)) ?? told;
}
