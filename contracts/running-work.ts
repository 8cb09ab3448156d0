/** What would end together with a conversation's agent. Nobody ends it without the user's consent, and he is told it. */
export interface RunningWork {
  conversationId: string;
  conversationName: string;
  /** Whether the agent is working, or waits for its user. */
  isBusy: boolean;
  /** The programs that the agent has started, in the words by which their user knows them. */
  commands: readonly string[];
}
