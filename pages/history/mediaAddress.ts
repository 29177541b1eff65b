/** What the service's address of a result says about its kind. */

export const isVideoFile = (address: string): boolean => /\.(?:mp4|mov|webm)(?:$|[?#&])/i.test(address);

export const isAudioFile = (address: string): boolean => /\.(?:mp3|wav|m4a|aac)(?:$|[?#&])/i.test(address);
