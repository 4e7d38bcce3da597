/** Takes the place of a row whose deletion waits for a yes. */
import { useEffect, useRef } from 'react';
import { Button } from '../design/Button.tsx';
import { useOwnEscape } from '../design/useOwnEscape.ts';

export interface DeleteQuestionProps {
  name: string;
  onCancel(): void;
  onDelete(): void;
}

export function DeleteQuestion({ name, onCancel, onDelete }: DeleteQuestionProps) {
  const questionRef = useRef<HTMLDivElement>(null);
  const cancelRef = useRef<HTMLButtonElement>(null);
  useOwnEscape(questionRef, onCancel);
  useEffect(() => cancelRef.current?.focus(), []);
  return (
    <div
      ref={questionRef}
      className="tavren-row tavren-delete-question"
      role="group"
      aria-label={`Confirm deleting ${name}`}
    >
      <span>{`Delete ${name}? This cannot be undone.`}</span>
      <Button ref={cancelRef} size="small" onClick={onCancel}>
        Cancel
      </Button>
      <Button size="small" look="danger" onClick={onDelete}>
        Delete
      </Button>
    </div>
  );
}
