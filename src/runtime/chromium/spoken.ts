/** What a screen reader says of the place that has the keyboard, for journeys and tests. */
import type { Json, Session } from './devtools.ts';

/** What is said around a control when the keyboard comes into it, where it has a name. */
const PLACES = new Set([
  'dialog',
  'alertdialog',
  'region',
  'navigation',
  'main',
  'article',
  'list',
  'group',
  'toolbar',
]);

const words = ({ role, name, description, value }: Json) =>
  [name?.value, role?.value, value?.value, description?.value].filter(Boolean).join(', ');

/** From the outermost named place to the control itself, a line each. */
export async function readFocus(session: Session): Promise<string> {
  const { nodes } = await session.send('Accessibility.getFullAXTree');
  const isSet = (node: Json, property: string) => node.properties?.find(({ name }: Json) => name === property)?.value;
  // Both the page and the control in it may say so: the innermost one has the keyboard.
  const focused = nodes.findLast((node: Json) => isSet(node, 'focused')?.value === true);
  if (!focused) return '';
  const byId = new Map<string, Json>(nodes.map((node: Json) => [node.nodeId, node]));
  const around: string[] = [];
  for (let place = byId.get(focused.parentId); place; place = byId.get(place.parentId)) {
    if (PLACES.has(place.role?.value) && place.name?.value) around.unshift(words(place));
  }
  const [active] = isSet(focused, 'activedescendant')?.relatedNodes ?? [];
  const row = active && nodes.find(({ backendDOMNodeId }: Json) => backendDOMNodeId === active.backendDOMNodeId);
  return [...around, words(focused), ...(row ? [words(row)] : [])].join('\n');
}
