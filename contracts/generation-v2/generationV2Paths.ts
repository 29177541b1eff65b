/**
 * Holds the contract version and the service's paths; {task_id} marks where a task's id goes.
 */
export const GENERATION_V2_CONTRACT_VERSION = 2;
export const GENERATION_V2_CAPABILITIES_PATH = '/client/generation-v2/capabilities';
export const GENERATION_V2_QUOTE_PATH = '/client/generation-v2/quote';
export const GENERATION_V2_SUBMIT_PATH = '/client/generation-v2/submit';
export const GENERATION_V2_QUERY_PATH_TEMPLATE = '/client/generation-v2/tasks/{task_id}';
