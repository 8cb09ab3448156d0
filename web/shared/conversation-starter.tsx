import { createContext, useContext, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Alert } from './alert.tsx';
import { Button } from './button.tsx';

/**
 * Starts conversations for views. The host serves sources and published data only while their conversation is running,
 * and just looking at one doesn't start it.
 */
interface ConversationStarter {
  /** Starts the conversation as a message would. Fails if the user decides against it. */
  start(conversationId: string): Promise<void>;
  /** Starts the conversation unless that would end another one in its workspace. Returns whether it is running now. */
  startIfFree(conversationId: string): Promise<boolean>;
  /** Starts the conversation for something that the user does. Asks first if that would end another one. */
  startForUse(conversationId: string): Promise<void>;
}

/** Outside the workbench there is nothing to start, and views don't wait. */
export const ConversationStarterContext = createContext<ConversationStarter>({
  start: async () => undefined,
  startIfFree: async () => true,
  startForUse: async () => undefined,
});

export function useConversationStarter(): ConversationStarter {
  return useContext(ConversationStarterContext);
}

/** Says what needs a running conversation, with a button that starts it. */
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
