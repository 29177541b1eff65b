import { surroundings } from './surroundings';

export const isoNow = (): string => new Date(surroundings.now()).toISOString();
