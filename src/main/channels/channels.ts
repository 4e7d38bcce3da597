/** The channels as every feature's `channels.ts` sees them: answers are checked, what arrives is unknown. */
import type { ContractChannels } from '../../../bridge/channels.ts';
import type { ChannelEvent } from '../../runtime/desktop.ts';

export type Channels = ContractChannels<ChannelEvent>;
