import { useCallback } from 'react';
import { MdDeleteOutline, MdEdit } from 'react-icons/md';
import { openPublishEditor } from '../../../community/pageLinks.ts';
import type { RoleListItem, RoleWorkScope } from '../../../community/roles/roles.ts';
import { askToDeleteWork } from '../../../community/works/deleteWork.ts';
import { WorkCard } from '../../../community/works/WorkCard.tsx';
import type { WorkViewModel } from '../../../community/works/works.ts';
import { WorkCards } from '../../../community/works/WorkCards.tsx';
import { EmptyView } from '../../../ui/PagedList.tsx';
import { roleWorkControllerProvider } from './roleDetail.ts';
import { inviteToRoleCocreation } from './sharing.ts';

interface RoleWorksTabProps {
  readonly role: RoleListItem;
  readonly scope: RoleWorkScope;
}

export function RoleWorksTab({ role, scope }: RoleWorksTabProps) {
  const { ownerId, cocreateEnabled } = role;
  const draw = useCallback(
    (work: WorkViewModel, index: number) => {
      const label = scope === 'mine' ? '我的' : work.authorId === ownerId ? '创作者' : undefined;
      return (
        <WorkCard
          work={work}
          index={index}
          badge={cocreateEnabled ? label : '共创关闭'}
          {...(scope === 'mine' && { menu: ownItems(work) })}
        />
      );
    },
    [scope, ownerId, cocreateEnabled],
  );
  return (
    <WorkCards
      provider={roleWorkControllerProvider(role.roleId, scope)}
      empty={
        scope === 'mine' ? (
          <EmptyView message="还没有我和TA的故事呢~" top="0" />
        ) : (
          <EmptyView
            message="角色暂无共创内容"
            actionLabel="去邀请"
            onAction={() => inviteToRoleCocreation(role)}
            top="0"
          />
        )
      }
    >
      {draw}
    </WorkCards>
  );
}

const ownItems = ({ id }: WorkViewModel) => [
  { label: '编辑', icon: <MdEdit />, act: () => openPublishEditor({ workId: Number(id) }) },
  { label: '删除', icon: <MdDeleteOutline />, act: () => askToDeleteWork(Number(id)) },
];
