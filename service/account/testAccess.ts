import { Refusal } from '../reply.ts';

/*
 * What lets people sign in on a service that sends no text messages and knows no social networks. One setting,
 * TEST_CODE, is the code of every message; empty it takes all of this away.
 */
const testCode = process.env.TEST_CODE ?? '123456';

export type SocialKind = 'WECHAT' | 'QQ' | 'DOUYIN' | 'APPLE';

/** Somebody as a social network knows them. */
interface SocialAccount {
  readonly key: string;
  readonly name: string;
}

const testToken = 'test-account';
const testAccounts: Readonly<Record<SocialKind, string>> = {
  WECHAT: '小满',
  QQ: '阿橘',
  DOUYIN: '木木',
  APPLE: '青石',
};

export const fixedCode = testCode || undefined;

/** Counts as often as it is used. */
export const testInvitation = testCode ? 'ZENVO' : undefined;

/** Whom the provider's token stands for. A real provider would be asked here. */
export function socialAccount(kind: SocialKind, token: string): SocialAccount {
  if (!testCode || token !== testToken) throw new Refusal(400, '授权已失效，请重新授权');
  return { key: testToken, name: testAccounts[kind] };
}
