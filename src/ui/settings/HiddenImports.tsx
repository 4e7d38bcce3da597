/** No server has imported mail, so whoever turns off what shows it learns that before. */
import { useEffect, useState } from 'react';
import { getBridge } from '../bridge/bridge.ts';
import { deviceNoun } from '../deviceNoun.ts';

export function HiddenImports() {
  const [count, setCount] = useState<number | null>(null);
  useEffect(() => {
    getBridge()
      .accounts.importedIntoCloud()
      .then(setCount, () => {});
  }, []);
  if (!count) return null;
  const [which, they] = count === 1 ? ['message that lies', 'is'] : ['messages that lie', 'are'];
  return ` While this is off, ${count.toLocaleString('en')} imported ${which} only on ${deviceNoun()} ${they} hidden.`;
}
