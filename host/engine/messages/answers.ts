import { HostError, missingHandler } from '../../../src/core/host/channel.ts';
import { canvasChannel, viewChannel, type AppLink } from './appLink.ts';
import { canvasAnswers } from './canvasAnswers.ts';
import { pluginAnswers } from './pluginAnswers.ts';
import type { Answers } from './reading.ts';
import { viewAnswers } from './viewAnswers.ts';

/** Answers the app's messages on all channels of the engine. */
export function answersTo(link: AppLink) {
  const channels: Readonly<Record<string, Answers>> = {
    new_zenva_plugin: pluginAnswers(link),
    [canvasChannel]: canvasAnswers(link),
    [viewChannel]: viewAnswers(link),
  };
  return async (channel: string, method: string, argument: unknown): Promise<unknown> => {
    const answer = channels[channel]?.[method];
    if (!answer) throw new HostError(missingHandler, `The engine has no ${channel}/${method}`);
    return answer(argument);
  };
}
