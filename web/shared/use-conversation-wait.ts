import { useEffect, useEffectEvent } from 'react';
import { useConversationRecord, useHostReturn } from '../runtime/kernel-hooks.ts';

/**
 * For readers of cited versions, which the host serves only while their conversation is running. Returns whether a
 * failed reader is waiting for that, and calls `readAgain` once the conversation runs or the host is back.
 */
export function useConversationWait(conversationId: string, hasFailed: boolean, readAgain: () => void): boolean {
  const isRunning = Boolean(useConversationRecord(conversationId)?.liveSessionId);
  const begin = useEffectEvent(() => {
    if (hasFailed) readAgain();
  });
  useEffect(() => {
    if (isRunning) begin();
  }, [isRunning]);
  useHostReturn(() => {
    if (hasFailed) readAgain();
  });
  return hasFailed && !isRunning;
}
