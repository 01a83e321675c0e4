import { TrackingService } from './analytics.ts';
import type { StackObserver, Visit } from './pageStack.ts';

/** Route patterns of the pages whose view time is reported. */
export const pageNames: Readonly<Record<string, string>> = {
  '/': '首页',
  '/composition': '工作室',
  '/message': '消息',
  '/mine': '我的',
  '/login': '登录',
  '/publish': '发布',
  '/feedback': '意见反馈',
  '/follows': '关注/粉丝',
  '/user-info': '编辑资料',
  '/blacklist': '黑名单',
  '/my-profile': '我的主页',
  '/invite': '邀请好友',
  '/invite/codes': '邀请好友',
  '/report': '举报',
  '/message/like': '点赞消息',
  '/message/favorite': '收藏消息',
  '/message/comment': '评论消息',
  '/message/follow': '关注消息',
  '/webview': '网页',
  '/avatar-preview': '头像预览',
  '/bg-preview': '背景预览',
  '/work-detail/:id': '作品详情',
  '/publish/library-select': '发布素材选择',
  '/publish/role-select': '关联角色',
  '/publish/creation-statement': '创作声明',
  '/publish/custom-canvas': '自定义画布发布',
  '/tag/:name': '标签详情',
  '/user-profile/:id': '用户主页',
  '/canvas/:canvasId': '画布',
  '/new-canvas': '新建画布',
  '/about': '关于',
  '/account-security': '账号与安全',
  '/bind-phone': '绑定手机号',
  '/bind-failure': '绑定失败',
  '/account-deletion-intro': '账号注销说明',
  '/account-deletion-auth': '账号注销验证',
  '/account-deletion-risk': '账号注销确认',
};

/** Reports how long each page is visible: not covered, with the app in the foreground. */
export class PageViewTracker implements StackObserver {
  readonly #starts = new Map<Visit, number>();
  #current: Visit | undefined;
  #isForeground = true;

  pushed(visit: Visit, below: Visit | undefined): void {
    if (below) this.#end(below);
    this.#show(visit);
  }

  popped(visit: Visit, below: Visit | undefined): void {
    this.#end(visit);
    this.#show(below);
  }

  removed(visit: Visit, below: Visit | undefined): void {
    this.#end(visit);
    if (visit === this.#current) this.#show(below);
  }

  setForeground(isForeground: boolean): void {
    if (isForeground === this.#isForeground) return;
    this.#isForeground = isForeground;
    if (isForeground) this.#show(this.#current);
    else if (this.#current) this.#end(this.#current);
  }

  #show(visit: Visit | undefined): void {
    this.#current = visit;
    const pageName = pageNames[visit?.name ?? ''];
    if (!visit || !pageName || !this.#isForeground || this.#starts.has(visit)) return;
    this.#starts.set(visit, Date.now());
    TrackingService.track('page_view', { page_name: pageName, route_path: visit.name });
    TrackingService.beginPage(pageName);
  }

  #end(visit: Visit): void {
    const start = this.#starts.get(visit);
    const pageName = pageNames[visit.name ?? ''];
    if (start === undefined || !pageName) return;
    this.#starts.delete(visit);
    const seconds = Math.floor((Date.now() - start) / 1000);
    TrackingService.track('page_leave', {
      page_name: pageName,
      duration_seconds: seconds,
      route_path: visit.name,
    });
    TrackingService.endPage(pageName);
  }
}
