import { useEffect, useEffectEvent } from 'react';
import { useConversationRecord } from '../runtime/kernel-hooks.ts';

/**
 * The host gives cited versions out only while their conversation runs. Gives whether a reader that couldn't read one waits
 * for that, and has it read again once the conversation runs.
 */
export function useConversationWait(conversationId: string, hasFailed: boolean, readAgain: () => void): boolean {
  const isRunning = Boolean(useConversationRecord(conversationId)?.liveSessionId);
  const begin = useEffectEvent(() => {
    if (hasFailed) readAgain();
  });
  useEffect(() => {
    if (isRunning) begin();
  }, [isRunning]);
  return hasFailed && !isRunning;
}
