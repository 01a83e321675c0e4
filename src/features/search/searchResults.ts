import { currentUserIdProvider } from '../../account/session/authController.ts';
import { followControllerProvider } from '../../community/people/follow.ts';
import { PeopleListController } from '../../community/people/peopleList.ts';
import { nextRevision } from '../../community/revisions.ts';
import { roleInteractionControllerProvider } from '../../community/roles/roleInteractions.ts';
import { RoleListController } from '../../community/roles/roleLists.ts';
import { isOpenRole, type RoleListItem } from '../../community/roles/roles.ts';
import { interactionControllerProvider } from '../../community/works/interactions.ts';
import { WorkListController } from '../../community/works/workList.ts';
import { toWorkCard, WorkRepository } from '../../community/works/works.ts';
import type { AsyncValue } from '../../core/container.ts';
import { asyncProvider, AsyncController, container, controllerProvider, family } from '../../core/state.ts';
import { dataOf, type Cursor } from '../../data/repository.ts';
import { SearchRepository, type SearchDiscovery, type SearchSort } from './searchApi.ts';

const labels = { tag: '搜索结果', name: 'SearchResultController', refreshFailure: '搜索失败，请重试' };

class FoundWorks extends WorkListController {
  readonly #keyword: string;
  readonly #sort: SearchSort;

  constructor(keyword: string, sort: SearchSort) {
    super({ ...labels, subject: `类型: content，排序: ${sort}` });
    this.#keyword = keyword;
    this.#sort = sort;
  }

  protected override fetchWorks(cursor: Cursor | undefined) {
    return SearchRepository.findWorks(this.#keyword, this.#sort, cursor);
  }
}

class FoundRoles extends RoleListController {
  readonly #keyword: string;

  constructor(keyword: string) {
    super({ ...labels, subject: '类型: role' });
    this.#keyword = keyword;
  }

  protected override fetchRoles(cursor: Cursor | undefined) {
    return SearchRepository.findRoles(this.#keyword, cursor);
  }

  protected override holds(role: RoleListItem): boolean {
    return isOpenRole(role);
  }
}

class FoundPeople extends PeopleListController {
  readonly #keyword: string;

  constructor(keyword: string) {
    super({ ...labels, subject: '类型: user' });
    this.#keyword = keyword;
  }

  protected override fetchPeople(cursor: Cursor | undefined) {
    return SearchRepository.findPeople(this.#keyword, cursor);
  }
}

export const foundWorksProvider = family((keyword: string, sort: SearchSort) =>
  controllerProvider(`foundWorks(${sort})`, () => new FoundWorks(keyword, sort)),
);
export const foundRolesProvider = family((keyword: string) =>
  controllerProvider('foundRoles', () => new FoundRoles(keyword)),
);
export const foundPeopleProvider = family((keyword: string) =>
  controllerProvider('foundPeople', () => new FoundPeople(keyword)),
);

/** Shown if a search finds nothing. */
export const recommendedWorksProvider = asyncProvider(
  'recommendedWorksProvider',
  async (ref) => {
    ref.watch(currentUserIdProvider);
    const requested = nextRevision();
    const { items } = dataOf(await WorkRepository.fetchWorksFeed({ limit: 10 }));
    container.controller(interactionControllerProvider).seedFromWorks(items, requested);
    return items.map((work) => toWorkCard(work));
  },
  { lifetime: 'watched' },
);
export const recommendedRolesProvider = asyncProvider(
  'recommendedRolesProvider',
  async (ref) => {
    ref.watch(currentUserIdProvider);
    const requested = nextRevision();
    const roles = dataOf(await SearchRepository.recommendRoles());
    container.controller(roleInteractionControllerProvider).seedFromRoles(roles, requested);
    return roles;
  },
  { lifetime: 'watched' },
);
export const recommendedPeopleProvider = asyncProvider(
  'recommendedPeopleProvider',
  async (ref) => {
    ref.watch(currentUserIdProvider);
    const requested = nextRevision();
    const people = dataOf(await SearchRepository.recommendPeople());
    container.controller(followControllerProvider).seedFromPeople(people, requested);
    return people;
  },
  { lifetime: 'watched' },
);

/** How long the boards are kept after the page closes, so that they show at once next time. */
const keptForMs = 300_000;

class SearchHomeController extends AsyncController<SearchDiscovery> {
  override build(): AsyncValue<SearchDiscovery> {
    this.ref.watch(currentUserIdProvider);
    return super.build();
  }

  protected override async load(): Promise<SearchDiscovery> {
    const release = this.ref.hold();
    try {
      return dataOf(await SearchRepository.fetchDiscovery());
    } finally {
      setTimeout(release, keptForMs);
    }
  }

  /** Retries after a failure when the user opens the search. */
  refreshIfMissing(): void {
    if (!this.state.value && !this.state.isLoading) container.invalidate(searchHomeControllerProvider);
  }
}

export const searchHomeControllerProvider = controllerProvider(
  'searchHomeControllerProvider',
  () => new SearchHomeController(),
  { lifetime: 'watched' },
);
