/** Pictures that a canvas passes to the agent page, which starts a conversation with them. */
export interface CanvasAgentHandoff {
  canvasId: string;
  assets: { id: string; name: string; url: string; kind: 'image'; role: 'reference' }[];
  /** Becomes the instructions of the new conversation. */
  instruction?: string;
}
