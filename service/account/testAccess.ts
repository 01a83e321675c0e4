import { Refusal } from '../reply.ts';

/*
 * Lets people sign in although no text messages are sent and no social networks are connected. The setting TEST_CODE is
 * the code of every message. Empty, it turns everything here off.
 */
const testCode = process.env.TEST_CODE ?? '123456';

interface SocialAccount {
  readonly key: string;
  readonly name: string;
}

export const fixedCode = testCode || undefined;

/** Can be used any number of times. */
export const testInvitation = testCode ? 'ZENVO' : undefined;

/** The account behind a social network's token. A real network would be asked here; "test:小满" stands for 小满. */
export function socialAccount(token: string): SocialAccount {
  const name = /^test:(.{1,20})$/.exec(token)?.[1];
  if (!testCode || name === undefined) throw new Refusal(400, '授权已失效，请重新授权');
  return { key: name, name };
}
