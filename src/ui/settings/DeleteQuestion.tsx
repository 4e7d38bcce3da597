/** Takes the place of a row whose deletion waits for a yes. */
import { useRef } from 'react';
import { Button } from '../design/Button.tsx';
import { useOwnEscape } from '../design/useOwnEscape.ts';
import { moveFocus } from '../focus.ts';

export interface DeleteQuestionProps {
  name: string;
  onCancel(): void;
  onDelete(): void;
}

export function DeleteQuestion({ name, onCancel, onDelete }: DeleteQuestionProps) {
  const questionRef = useRef<HTMLDivElement>(null);
  useOwnEscape(questionRef, onCancel);
  return (
    <div
      ref={questionRef}
      className="tavren-row tavren-delete-question"
      role="group"
      aria-label={`Confirm deleting ${name}`}
    >
      <span>{`Delete ${name}? This cannot be undone.`}</span>
      <Button ref={moveFocus} size="small" onClick={onCancel}>
        Cancel
      </Button>
      <Button size="small" look="danger" onClick={onDelete}>
        Delete
      </Button>
    </div>
  );
}
