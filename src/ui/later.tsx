/**
 * Parts of the page that its first picture does without. They lie in a script of their own, so that the browser need not
 * read them before it can paint; it does so right afterwards, and they are there when somebody wants them.
 */
import { useEffect, useState, type ComponentType } from 'react';
import { claimFocus } from './focus.ts';

const parts = new Set<() => Promise<void>>();

export async function readLaterParts(): Promise<void> {
  await Promise.all([...parts].map((read) => read()));
}

/** A view that shows nothing until its code is there. */
export function later<Props extends object>(read: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  let Part: ComponentType<Props> | undefined;
  let reading: Promise<void> | undefined;
  async function readOnce(): Promise<void> {
    try {
      Part = await read();
    } catch (error) {
      // Whoever asks again gets another try.
      reading = undefined;
      throw error;
    }
  }
  const ready = () => (reading ??= readOnce());
  parts.add(ready);

  return function Later(props: Props) {
    const [failure, setFailure] = useState<unknown>();
    const [, setRead] = useState(Part !== undefined);
    useEffect(() => {
      if (Part) return;
      const { fulfil } = claimFocus();
      ready().then(() => fulfil(() => setRead(true)), setFailure);
    }, []);
    if (failure) throw failure;
    return Part ? <Part {...props} /> : null;
  };
}
