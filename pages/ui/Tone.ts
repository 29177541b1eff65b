/** What a message or a mark says about its subject. Every tone has a sign and a colour; the words come from the writer. */
export type Tone = 'neutral' | 'working' | 'success' | 'warning' | 'error';
