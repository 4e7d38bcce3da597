/**
 * What the assistant and other agents ask for and get. All roads, the cloud's chat, its tool stream and the port for agents
 * on this computer, speak in these records and end in the one executor.
 */

/** The arguments and the answer of a tool, as the assistant writes and reads them. */
export type ToolArguments = Record<string, unknown>;
export type ToolAnswer = Record<string, unknown>;

export interface MailToolRequest {
  id: string;
  correlation_id: string;
  tool_use_id: string;
  tool: string;
  surface: 'mail';
  args: ToolArguments;
  /** In ISO form. Without it the request counts as too late. */
  expires_at: string;
  /** What was allowed for a while was allowed in this conversation. */
  conversation_id?: string;
  /** Aborted once its sender may ask for nothing any more: a wait ends, an open question closes as a no, nothing runs. */
  signal?: AbortSignal;
}

export interface MailToolResult {
  request_id: string;
  correlation_id: string;
  tool_use_id: string;
  tool: string;
  success: boolean;
  /** JSON. */
  output: string;
  /** Exactly where it has failed. */
  error?: string;
}

export interface MailToolRunner {
  /** Never rejects. */
  execute(request: MailToolRequest): Promise<MailToolResult>;
}
