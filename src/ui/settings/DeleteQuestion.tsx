/** Asks before something is deleted for good, in the place where it stood. */
import { useEffect, useRef } from 'react';
import { Button } from '../design/Button.tsx';

interface DeleteQuestionProps {
  name: string;
  onCancel(): void;
  onDelete(): void;
}

export function DeleteQuestion({ name, onCancel, onDelete }: DeleteQuestionProps) {
  const cancelRef = useRef<HTMLButtonElement>(null);
  useEffect(() => cancelRef.current?.focus(), []);
  return (
    <div className="tavren-row tavren-delete-question" role="group" aria-label={`Confirm deleting ${name}`}>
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
