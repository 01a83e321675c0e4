import { Refusal } from '../reply.ts';

/*
 * What lets people sign in on a service that sends no text messages and knows no social networks. One setting,
 * TEST_CODE, is the code of every message; empty it takes all of this away.
 */
const testCode = process.env.TEST_CODE ?? '123456';

/** Somebody as a social network knows them. */
interface SocialAccount {
  readonly key: string;
  readonly name: string;
}

export const fixedCode = testCode || undefined;

/** Counts as often as it is used. */
export const testInvitation = testCode ? 'ZENVO' : undefined;

/** Whom the provider's token stands for; a real provider would be asked here. "test:小满" is somebody of that name. */
export function socialAccount(token: string): SocialAccount {
  const name = /^test:(.{1,20})$/.exec(token)?.[1];
  if (!testCode || name === undefined) throw new Refusal(400, '授权已失效，请重新授权');
  return { key: name, name };
}
