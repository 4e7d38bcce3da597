/** What the reading pane is given. It reaches neither the bridge's lists nor the network by itself. */
import type { ReactNode } from 'react';
import type { AttachmentContentRequest, AttachmentContentResult } from '../../../../bridge/attachments.ts';
import type { SaveAttachmentResult, SaveMessageAttachmentRequest } from '../../../../bridge/export.ts';
import type { MessageRenderer } from '../../../data/render/messageRenderer.ts';
import type { RsvpReply, RsvpResponse } from '../../../pim/rsvpIcs.ts';
import type { FocusClaim } from '../../focus.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import type { Preparation } from './preparedMessage.ts';

/** A data URI, or null when the picture could not be had. */
export type ProxyRemoteImage = (url: string) => Promise<string | null>;

export interface MessageReaderProps {
  subject: string;
  /** In any order. */
  messages: readonly ReaderMessageVM[];
  renderer: MessageRenderer;
  /** Kept by whoever reads the next conversation ahead; one of its own otherwise. */
  preparation?: Preparation;
  threadId?: string;
  /** The message to begin at; without it, where reading goes on. */
  startsAt?: string | undefined;
  selfAddresses?: readonly string[];
  /** Those of the mailbox that the conversation lies in. */
  mailboxAddresses?: readonly string[] | undefined;
  loadRemoteImagesByDefault?: boolean;
  /** Whether this sender's pictures load without a click; in place of the default for everyone. */
  remoteImagesAllowedFor?(senderEmail: string): boolean;
  /** Remembers that this sender's pictures may always load. Resolves to false when that could not be stored. */
  onAlwaysLoadImagesFrom?(senderEmail: string): Promise<boolean>;
  proxyRemoteImage?: ProxyRemoteImage;
  /** A sentence for each thing that this mailbox cannot do. */
  unavailableReasons?: { remoteImages?: string; attachmentOpen?: string };
  onDownloadAttachment?(messageId: string, attachmentId: string): Promise<boolean>;
  saveAttachment?(request: SaveMessageAttachmentRequest): Promise<SaveAttachmentResult>;
  fetchAttachmentContent?(request: AttachmentContentRequest): Promise<AttachmentContentResult>;
  resolveCid?(contentId: string, message: ReaderMessageVM): string | null;
  cidState?(contentId: string, message: ReaderMessageVM): 'loading' | 'ready' | 'failed' | undefined;
  onRetryInlineImages?(): void;
  /** `former` is the claim of whoever asked for it before it could be carried out. */
  onEditDraft?(message: ReaderMessageVM, former?: FocusClaim): void;
  onReply?(message: ReaderMessageVM, former?: FocusClaim): void;
  onReplyAll?(message: ReaderMessageVM, former?: FocusClaim): void;
  onForward?(message: ReaderMessageVM, former?: FocusClaim): void;
  onShowSource?(message: ReaderMessageVM): void;
  /** Each shown body as sanitised HTML with its quoted history, and the message as it is by then. */
  onRenderedHtml?(messageId: string, html: string, message: ReaderMessageVM): void;
  onBodiesDownloaded?(): void;
  onInviteRespond?(
    message: ReaderMessageVM,
    response: RsvpResponse,
    reply: RsvpReply,
  ): Promise<{ ok: boolean; reason?: string }>;
  /** Posts the one-click request of a mailing list, or hands its address to the mail program. */
  onUnsubscribe?(target: string, method: 'https-oneclick' | 'mailto'): Promise<boolean>;
  onOpenAccountSettings?(accountId: string): void;
  /** Before the other buttons, so that it moves none of them when it comes later. */
  headerChip?: ReactNode;
  headerActions?: ReactNode;
  headerPanel?: ReactNode;
}
