/** The browser's own record of a page's frames and script contexts, from which callers are told apart. */
import type { SenderFrame } from '../desktop.ts';
import type { Json, Session } from './devtools.ts';

interface Frame {
  id: string;
  parentId: string | undefined;
  url: string;
}

interface Context {
  frameId: string;
  /** Empty for the page's own world. */
  world: string;
}

export type Frames = ReturnType<typeof trackFrames>;

export function trackFrames(session: Session, mainFrameId: string) {
  const frames = new Map<string, Frame>([[mainFrameId, { id: mainFrameId, parentId: undefined, url: '' }]]);
  const contexts = new Map<number, Context>();

  session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
    frames.set(frameId, { id: frameId, parentId: parentFrameId, url: 'about:blank' });
  });
  session.on('Page.frameNavigated', ({ frame }: Json) => {
    // A new document reports its contexts after this; those of the old one may end unreported with their process.
    if (frame.id === mainFrameId) contexts.clear();
    frames.set(frame.id, { id: frame.id, parentId: frame.parentId, url: `${frame.url}${frame.urlFragment ?? ''}` });
  });
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    const frame = frames.get(frameId);
    if (frame) frame.url = url;
  });
  session.on('Page.frameDetached', ({ frameId }) => void frames.delete(frameId));
  session.on('Runtime.executionContextCreated', ({ context }: Json) => {
    const { frameId, isDefault } = context.auxData;
    contexts.set(context.id, { frameId, world: isDefault ? '' : context.name });
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => void contexts.delete(executionContextId));
  session.on('Runtime.executionContextsCleared', () => contexts.clear());

  function asSender(frame: Frame): SenderFrame | null {
    const parent = frame.parentId === undefined ? null : frames.get(frame.parentId);
    // A frame whose parent is gone is gone as well; without this it would pass for a top frame.
    if (parent === undefined) return null;
    const parentSender = parent && asSender(parent);
    return parent && !parentSender ? null : { url: frame.url, parent: parentSender };
  }

  return {
    mainUrl: () => frames.get(mainFrameId)?.url ?? '',
    /** Null when the frame that the context belonged to is gone. */
    sender(contextId: number): SenderFrame | null {
      const frame = frames.get(contexts.get(contextId)?.frameId ?? '');
      return frame ? asSender(frame) : null;
    },
    isTop: (contextId: number) => contexts.get(contextId)?.frameId === mainFrameId,
    frameOf: (contextId: number) => contexts.get(contextId)?.frameId,
    /** The top frame's context in a world; the empty name is the page's own. */
    topContext(world: string): number | undefined {
      for (const [id, context] of contexts) {
        if (context.frameId === mainFrameId && context.world === world) return id;
      }
      return undefined;
    },
  };
}
