/** What would end together with a conversation's agent. The user is told of it, and has to agree. */
export interface RunningWork {
  conversationId: string;
  conversationName: string;
  /** Whether the agent is working, or waits for its user. */
  isBusy: boolean;
  /** The programs that the agent has started, in the words by which their user knows them. */
  commands: readonly string[];
}
