import * as v from 'valibot';
import { asJsonMap } from '../core/format.ts';
import { BaseRepository, parseMap, type ApiResult } from '../data/repository.ts';
import { listOf, optionalText, requiredInteger } from '../data/schema.ts';
import { displayAuthorName } from '../data/user.ts';
import { parseWork } from '../community/works/works.ts';

export type SharedKind = 'work' | 'user' | 'role';

/** The little that is shown of what somebody has shared. */
export interface SharedContent {
  readonly kind: SharedKind;
  readonly title: string;
  readonly imageUrl: string;
  /** Who has shared it or, where nobody knows, who has made it. */
  readonly name: string;
  readonly avatar: string | null;
}

interface Shared {
  readonly kind: SharedKind;
  readonly id: string;
  /** The id of who has shared it. */
  readonly sid: string | undefined;
}

const profileSchema = v.object({ nickname: optionalText, avatar: optionalText });
const mediaSchema = v.object({ mediaType: v.string(), sortOrder: requiredInteger, url: optionalText });
const roleSchema = v.object({
  name: v.string(),
  ownerNickname: optionalText,
  ownerAvatar: optionalText,
  media: listOf(mediaSchema),
  threeView: v.nullish(mediaSchema, null),
});

class SharedContentRepository extends BaseRepository {
  readonly work = (id: string) =>
    this.get(`/api/v1/community/works/${id}`, (data) => parseWork(parseMap(data).work));

  readonly user = (id: string) =>
    this.get(`/api/v1/community/users/${id}/profile`, (data) => {
      const map = parseMap(data);
      return v.parse(profileSchema, asJsonMap(map.profile) ?? map);
    });

  readonly role = (id: string) =>
    this.get(`/api/v1/community/roles/${id}`, (data) => v.parse(roleSchema, parseMap(data).role));
}

const repository = new SharedContentRepository();

/** What can't be loaded has general words in its place. */
export async function loadSharedContent(target: Shared): Promise<SharedContent> {
  const [content, sharer] = await Promise.all([loadContent(target), loadIf(target.sid, repository.user)]);
  const general = {
    kind: target.kind,
    title: { work: 'Zenvo作品', user: 'Zenvo用户主页', role: 'Zenvo角色' }[target.kind],
    imageUrl: '',
    name: 'Zenvo',
    avatar: null,
  };
  const shown = { ...general, ...content };
  return { ...shown, name: sharer?.nickname ?? shown.name, avatar: sharer?.avatar ?? shown.avatar };
}

async function loadContent({ kind, id }: Shared): Promise<Partial<SharedContent> | undefined> {
  switch (kind) {
    case 'work': {
      const work = await loadIf(id, repository.work);
      return (
        work && {
          title: work.title,
          imageUrl: work.coverUrl,
          name: displayAuthorName(work.author),
          avatar: work.author?.avatar ?? null,
        }
      );
    }
    case 'user': {
      const user = await loadIf(id, repository.user);
      if (!user) return undefined;
      const { nickname, avatar } = user;
      const title = nickname ? { title: `${nickname} 的主页` } : {};
      return { ...title, imageUrl: avatar ?? '', name: nickname || 'Zenvo用户', avatar };
    }
    case 'role': {
      const role = dataOf(await repository.role(id));
      if (!role) return undefined;
      const image = role.media
        .toSorted((one, other) => one.sortOrder - other.sortOrder)
        .find(({ mediaType }) => mediaType !== 'video' && mediaType !== 'three_view');
      return {
        title: role.name,
        imageUrl: (image ?? role.threeView)?.url ?? '',
        name: role.ownerNickname || 'Zenvo创作者',
        avatar: role.ownerAvatar,
      };
    }
  }
}

/** Ids of works and users are numbers from 1 on. */
async function loadIf<T>(id: string | undefined, load: (id: string) => Promise<ApiResult<T>>) {
  return id !== undefined && /^0*[1-9]\d*$/.test(id) ? dataOf(await load(id)) : undefined;
}

const dataOf = <T>(result: ApiResult<T>) => (result.success ? result.data : undefined);
