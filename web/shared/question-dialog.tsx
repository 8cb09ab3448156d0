import type { RunningWork } from '../../contracts/running-work.ts';
import { createStore } from '../runtime/create-store.ts';
import { useStore } from '../runtime/use-store.ts';
import { ConfirmationDialog, type ModalDialogProps } from './modal-dialog.tsx';
import { UnaskedDialog } from './unasked-dialog.tsx';

export interface Question {
  readonly title: string;
  readonly text: string;
  readonly consent: string;
  /** What would end with the user's consent. The programs in it are listed below the text. */
  readonly work?: readonly RunningWork[];
}

interface AskedQuestion extends Question {
  readonly id: number;
  readonly answer: (isConsent: boolean) => void;
}

const asked = createStore<AskedQuestion | null>(null);
let count = 0;

/**
 * Asks the user before something that can't be undone. If another question comes before the answer, the answer is no.
 */
export function askUser(question: Question): Promise<boolean> {
  asked.get()?.answer(false);
  count += 1;
  return new Promise((resolve) => asked.set({ ...question, id: count, answer: resolve }));
}

export function QuestionDialog() {
  const question = useStore(asked);
  if (!question) return null;
  const answer = (isConsent: boolean) => {
    asked.set(null);
    question.answer(isConsent);
  };
  return (
    <ConfirmationDialog
      key={question.id}
      open
      dialog={ReplyDialog}
      title={question.title}
      description={question.text}
      confirmLabel={question.consent}
      onOpenChange={(isOpen) => !isOpen && answer(false)}
      onConfirm={() => answer(true)}
    >
      <Programs work={question.work ?? []} />
    </ConfirmationDialog>
  );
}

function Programs({ work }: { work: readonly RunningWork[] }) {
  const conversations = work.filter(({ commands }) => commands.length > 0);
  if (conversations.length === 0) return null;
  return (
    <ul className="running-programs">
      {conversations.map(({ conversationName, commands }, index) => (
        <li key={index}>
          <small>{conversationName}</small>
          {commands.map((command, place) => (
            <code key={place}>{command}</code>
          ))}
        </li>
      ))}
    </ul>
  );
}

/** The host may take a while before it turns out that there is something to ask. */
function ReplyDialog(dialog: ModalDialogProps) {
  return <UnaskedDialog {...dialog} isReply about={useStore(asked)?.text ?? ''} />;
}
