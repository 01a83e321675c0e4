import { authControllerProvider, currentUserIdProvider } from '../../account/session/authController.ts';
import { Controller, controllerProvider } from '../../core/state.ts';
import { useSelected } from '../../ui/hooks.ts';

interface NameAndAvatar {
  readonly nickname: string | null;
  readonly avatar: string | null;
}

/** The signed-in user's new name and avatar, since records loaded earlier still have the old ones. */
class OwnNameAndAvatarController extends Controller<(NameAndAvatar & { readonly id: number }) | undefined> {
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

const ownNameAndAvatarProvider = controllerProvider(
  'ownNameAndAvatarProvider',
  () => new OwnNameAndAvatarController(),
);

/** The name and avatar to show for a user, given what their record says. */
export function useNameAndAvatar(userId: number, loaded: NameAndAvatar): NameAndAvatar {
  return useSelected(ownNameAndAvatarProvider, (own) => (own?.id === userId ? own : undefined)) ?? loaded;
}
