import { currentUserIdProvider } from '../../account/session/authController.ts';
import { askToUnblock } from '../../community/people/block.tsx';
import { PeopleRepository, type BlockedUser } from '../../community/people/people.ts';
import { PersonRow } from '../../community/people/UserRow.tsx';
import { AppEventBus } from '../../core/events.ts';
import { controllerProvider } from '../../core/state.ts';
import { PagedListController, type PagedListState } from '../../data/pagedList.ts';
import type { Cursor, CursorPage } from '../../data/repository.ts';
import { userBlockChanged } from '../../data/user.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { EmptyView, PagedList, usePagedList } from '../../ui/PagedList.tsx';
import { ScrollArea } from '../../ui/ScrollArea.tsx';

/** Without an id, a user can be neither shown nor unblocked. */
type Blocked = BlockedUser & { readonly id: number };

const limit = 20;

class BlacklistController extends PagedListController<Blocked, BlockedUser> {
  constructor() {
    super({ tag: '黑名单', name: 'BlacklistController', refreshFailure: '获取黑名单列表失败' });
  }

  override build(): PagedListState<Blocked> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    // A user who is blocked again from their profile reappears in the list.
    const onBlockChanged = ({ userId, blocked }: { readonly userId: number; readonly blocked: boolean }) =>
      void this.setAuthorHidden(userId, !blocked);
    ref.onDispose(AppEventBus.listen(userBlockChanged, onBlockChanged));
    return super.build();
  }

  protected override fetchPage(cursor: Cursor | undefined) {
    return PeopleRepository.fetchBlacklist({ cursor, limit });
  }

  protected override itemsOf = ({ items }: CursorPage<BlockedUser>) =>
    items.filter((user): user is Blocked => user.id !== undefined);
  protected override keyOf = ({ id }: Blocked) => id;
  protected override authorOf = ({ id }: Blocked) => id;
}

const blacklistControllerProvider = controllerProvider(
  'blacklistControllerProvider',
  () => new BlacklistController(),
  { lifetime: 'watched' },
);

const keyOf = ({ id }: Blocked) => id;
const rowHeight = () => 74;
const drawRow = (user: Blocked) => (
  <PersonRow id={user.id} avatarUrl={user.avatarUrl} name={user.name}>
    <AppButton type="outline" width={64} height={28} fontSize={13} onTap={() => askToUnblock(user)}>
      移出
    </AppButton>
  </PersonRow>
);

export function BlacklistPage() {
  const blacklist = usePagedList(blacklistControllerProvider);
  return (
    <AppPageFrame title="黑名单">
      <ScrollArea onRefresh={blacklist.onRefresh}>
        <PagedList
          {...blacklist}
          isRows
          keyOf={keyOf}
          heightOf={rowHeight}
          empty={<EmptyView message="暂无拉黑用户" top="20vh" />}
        >
          {drawRow}
        </PagedList>
      </ScrollArea>
    </AppPageFrame>
  );
}
