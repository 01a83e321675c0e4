import { textOrEmpty } from '../../core/json.ts';
import { isAllowedFromOutside, isOwnWebPage, parseDeepLink } from '../../core/links.ts';
import { AppLogger } from '../../core/log.ts';
import { currentLocation, openLocation, routeLocation } from '../../core/navigation.ts';
import { webViewPage } from '../../ui/pageLinks.ts';
import type { PushEnvelope } from './envelope.ts';

/** A location in the app, or one of its web pages. */
type PushTarget = { readonly location: string } | { readonly url: string };

const roleTypes = ['role', 'role_card', 'rolecard', '角色', '角色卡'];
const userTypes = ['user', 'profile'];
const workTypes = ['work', 'post'];
const commentTypes = ['comment', 'reply', 'sub_comment', 'subcomment'];
const workEvents = ['comment', 'reply', 'like', 'collect', 'favorite'];

const plain = (text: string) => text.trim().toLowerCase();
const isPositive = (id: string) => /^\d+$/.test(id) && Number(id) > 0;

/** Returns `undefined` if there is no target, or if messages mustn't open it. */
export function resolvePushTarget(envelope: PushEnvelope): PushTarget | undefined {
  const { payload, targetId } = envelope;
  const inPayload = (...keys: readonly string[]) =>
    keys.map((key) => textOrEmpty(payload[key])).find((text) => text !== '') ?? '';
  const type = plain(envelope.type);
  const targetType = plain(envelope.targetType);
  const jumpType = plain(envelope.jumpType) || inPayload('jump_type', 'jumpType');
  const targetAs = (types: readonly string[]) => (types.includes(targetType) ? targetId : '');

  const link = envelope.jumpUrl || envelope.deepLink || inPayload('jump_url', 'jumpUrl');
  if (link && ['external_url', 'external', 'webview'].includes(jumpType)) return resolveLink(link);

  const milestone = type === 'milestone' ? plain(inPayload('milestone')) : '';
  if (milestone === 'follower') return { location: '/message/follow' };
  if (milestone === 'work_like') return { location: '/message/like' };
  if (type === 'activity' && payload.template === 'welfare_notice') return { location: '/message' };

  const roleId =
    envelope.roleId ||
    targetAs(roleTypes) ||
    inPayload('role_id', 'roleId', 'related_role_id', 'relatedRoleId');
  const isRole = type === 'role' || roleTypes.includes(targetType) || /^role(_detail)?$/.test(jumpType);
  if (isRole && roleId) return { location: `/role/${encodeURIComponent(roleId)}` };

  const actorId = envelope.actorId || targetAs(userTypes) || inPayload('actor_id', 'actorId');
  const isUser = type === 'follow' || userTypes.includes(targetType);
  if (isUser && isPositive(actorId)) return { location: `/user-profile/${actorId}` };

  const workId =
    envelope.relatedWorkId ||
    targetAs(workTypes) ||
    inPayload('related_work_id', 'relatedWorkId', 'work_id', 'workId');
  const commentId =
    envelope.commentId ||
    targetAs(commentTypes) ||
    inPayload('related_comment_id', 'relatedCommentId', 'comment_id', 'commentId');
  const isWork =
    workEvents.includes(type) ||
    workTypes.includes(targetType) ||
    jumpType === 'work_detail' ||
    commentId !== '';
  if (isWork && workId) {
    const parentId = envelope.parentCommentId || inPayload('parent_comment_id', 'parentCommentId');
    const location = routeLocation(`/work-detail/${encodeURIComponent(workId)}`, {
      'highlight-comment-id': isPositive(commentId) ? commentId : undefined,
      'highlight-parent-id': isPositive(parentId) ? parentId : undefined,
    });
    return { location };
  }
  return link ? resolveLink(link) : undefined;
}

function resolveLink(link: string): PushTarget | undefined {
  const url = URL.parse(link);
  if (!url) {
    if (!link.startsWith('/')) return undefined;
    const location = parseDeepLink(link) ?? (isAllowedFromOutside(link) ? link : undefined);
    return location === undefined ? undefined : { location };
  }
  if (url.protocol !== 'zenva:' && !isOwnWebPage(url)) return undefined;
  const location = parseDeepLink(link);
  if (location !== undefined) return { location };
  return url.protocol === 'zenva:' ? undefined : { url: link };
}

/** Opens what a message is about. Returns false if there is nothing to open. */
export function openPushTarget(envelope: PushEnvelope): boolean {
  const target = resolvePushTarget(envelope);
  if (!target) {
    AppLogger.warning(
      `[前台推送跳转][openPushTarget] 通知没有可用跳转目标，通知ID=${envelope.notificationId}`,
    );
    return false;
  }
  if ('url' in target)
    void webViewPage.open({ title: envelope.title || '通知', url: target.url }, 'pushNotification');
  else if (target.location !== currentLocation()) void openLocation(target.location);
  return true;
}
