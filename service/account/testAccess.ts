import type { Context } from 'hono';
import { badRequest } from '../reply.ts';
import { isLocal } from './sender.ts';

/*
 * Lets people sign in although no text messages are sent and no social networks are connected. The setting TEST_CODE is
 * the code of every message; an empty one disables everything here. If it isn't set, there is a default code, but only
 * for this machine. Otherwise anybody on the internet could sign in to any account.
 */
const setting = () => process.env.TEST_CODE;
const defaultCode = '123456';

/** Undefined if the sender gets a random code. */
export function fixedCode(context: Context): string | undefined {
  return setting() || (setting() === undefined && isLocal(context) ? defaultCode : undefined);
}

/** Shown to the operator when the service starts. */
export function testAccessWarning(): string | undefined {
  if (setting() === '') return undefined;
  const who = setting() === undefined ? 'on this machine' : 'who reaches this address';
  return `Anybody ${who} can sign in to every account with the code ${setting() ?? defaultCode}. TEST_CODE= ends that.`;
}

/** This invitation can be used any number of times. */
export const isTestInvitation = (code: string) => code === 'ZENVO' && setting() !== '';

interface SocialAccount {
  readonly key: string;
  readonly name: string;
}

/** The account behind a social network's token. Real networks aren't connected; the token "test:小满" stands for 小满. */
export function socialAccount(context: Context, token: string): SocialAccount {
  const name = /^test:(.{1,20})$/.exec(token)?.[1];
  if (fixedCode(context) === undefined || name === undefined) {
    throw badRequest('授权已失效，请重新授权');
  }
  return { key: name, name };
}
