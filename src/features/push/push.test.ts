import { expect, test } from 'vitest';
import { settings } from '../../core/settings.ts';
import { parseAliyunPayload, parsePushEnvelope } from './envelope.ts';
import { summarizePushPayload } from './pushLog.ts';
import { resolvePushTarget } from './targets.ts';

const message = { notificationId: 'n1', deliveryId: 7, type: 'system', channel: 'websocket' };

test.each([
  [{ notificationId: ' ' }, 'PushEnvelope.notificationId 必须是非空字符串'],
  [{ deliveryId: '12' }, 'PushEnvelope.deliveryId 必须是正整数'],
  [{ type: 'share' }, 'PushEnvelope.type 不是支持的站内事件类型'],
  [{ channel: 'WEBSOCKET' }, 'PushEnvelope.channel 不是支持的Push通道: WEBSOCKET'],
  [{ title: 5 }, 'PushEnvelope.title 必须是字符串'],
  [{ actorId: {} }, 'PushEnvelope.actorId 必须是字符串或数字'],
  [{ expire: 'soon' }, 'PushEnvelope.expire 不是有效时间'],
  [{ payload: { role_id: [] } }, 'PushEnvelope.payload.role_id 必须是字符串或数字'],
])('a message with %o is refused', (wrong, problem) => {
  expect(() => parsePushEnvelope({ ...message, ...wrong })).toThrow(problem);
});

test('fields from the SDK are found in several places and spellings', () => {
  const given = {
    notification_id: 'n1',
    summary: '赞了你的作品',
    extraMap: JSON.stringify({ delivery_id: '7', title: 'lost', target_type: 'work', jump_url: '/tag/cats' }),
    title: '小满',
    payload: { related_work_id: 12, accessToken: 'secret' },
    expireAt: 1_800_000_000,
  };
  expect(parseAliyunPayload(given)).toMatchObject({
    notificationId: 'n1',
    deliveryId: 7,
    type: 'system',
    channel: 'aliyun',
    title: '小满',
    body: '赞了你的作品',
    targetType: 'work',
    jumpUrl: '/tag/cats',
    expire: 1_800_000_000_000,
  });
  expect(parseAliyunPayload({ ...given, notification_id: undefined })).toBeUndefined();
  expect(summarizePushPayload({ ...given, icon: `data:image/png,${'A'.repeat(999)}` })).not.toMatch(
    /secret|AAA/,
  );
});

test.each([
  [{ type: 'like', relatedWorkId: ' 88 ', commentId: 5 }, '/work-detail/88?highlight-comment-id=5'],
  [{ type: 'comment', targetType: 'work', targetId: '12', parentCommentId: 0 }, '/work-detail/12'],
  [{ type: 'follow', actorId: 4 }, '/user-profile/4'],
  [{ type: 'follow', actorId: 'abc' }, undefined],
  [{ targetType: '角色卡', targetId: 'r1' }, '/role/r1'],
  [{ type: 'milestone', payload: { milestone: 'follower' } }, '/message/follow'],
  [{ jumpUrl: '/tag/5' }, '/tag/5?tag-id=5'],
  [{ jumpUrl: '/tag/cats?tag-id=5' }, '/tag/cats?tag-id=5'],
  [{ jumpUrl: '/account-security' }, undefined],
  [{ jumpUrl: '//evil.example/work/1' }, undefined],
  [{ jumpType: 'webview', jumpUrl: 'https://evil.example/', relatedWorkId: 3 }, undefined],
  [{ jumpUrl: 'javascript:alert(1)' }, undefined],
  [{ jumpUrl: 'zenva://work/9' }, '/work-detail/9'],
  [{ jumpUrl: `${settings.webPagesUrl}/news.html` }, `${settings.webPagesUrl}/news.html`],
])('a message with %o opens %s', (fields, place) => {
  const target = resolvePushTarget(parsePushEnvelope({ ...message, ...fields }));
  expect(target && ('url' in target ? target.url : target.location)).toBe(place);
});
