/** Tells what the mail engine tells, as it happens. */
import { mayLeaveMainProcess, isLongAnswer } from '../../engine/publisher.ts';
import type { DiagHandler } from '../diagContext.ts';
import { sse } from '../router.ts';

export const registerEvents: DiagHandler = (router, context) =>
  sse(router, '/events', context, ({ supervisor }, write) =>
    supervisor.onEvent((event) => {
      if (mayLeaveMainProcess(event) && !isLongAnswer(event)) write(event.event, event);
    }),
  );
