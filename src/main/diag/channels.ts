/*
 * Hands each post on the `diagUiState` channel to the UI state store, just as it came.
 */
import { IPC } from '../../../bridge/channels.ts';
import type { Channels } from '../channels/channels.ts';
import type { UiStateStore } from './uiStateSnapshot.ts';

export function registerDiagnosticsChannels(channels: Channels, uiState: UiStateStore): void {
  channels.on(IPC.diagUiState, (_event, post) => uiState.post(post));
}
