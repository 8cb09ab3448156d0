import { createContext, useContext, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Alert } from './alert.tsx';
import { Button } from './button.tsx';

/** The host gives sources and published data out only while their conversation runs, and looking at one starts nothing. */
interface ConversationStarter {
  /** Starts it as a message to it would; fails when the user doesn't want that after all. */
  start(conversationId: string): Promise<void>;
  /** Starts it unless that would end another conversation of its workspace. Gives whether it runs now. */
  startIfFree(conversationId: string): Promise<boolean>;
  /** Starts it for something that the user does, and asks them first where that would end another one. */
  startForUse(conversationId: string): Promise<void>;
}

/** Outside of the workbench nobody starts anything, and nothing waits for it. */
export const ConversationStarterContext = createContext<ConversationStarter>({
  start: async () => undefined,
  startIfFree: async () => true,
  startForUse: async () => undefined,
});

export function useConversationStarter(): ConversationStarter {
  return useContext(ConversationStarterContext);
}

/** Says what waits for the conversation, beside the way to start it. */
export function ConversationNeeded({ conversationId, text }: { conversationId: string; text: string }) {
  const { t } = useTranslation();
  const { start } = useConversationStarter();
  const [isStarting, setStarting] = useState(false);
  const [error, setError] = useState('');

  async function press() {
    setStarting(true);
    setError('');
    try {
      await start(conversationId);
    } catch (cause) {
      setError(failureText(cause));
    }
    setStarting(false);
  }

  return (
    <div className="conversation-needed">
      <p>{text}</p>
      <Button variant="outline" disabled={isStarting} onClick={() => void press()}>
        {t(isStarting ? 'workspaceFlow.activating' : 'conversation.start')}
      </Button>
      <Alert>{error}</Alert>
    </div>
  );
}
