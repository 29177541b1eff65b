/** Replaces the decoder, for which simulated time wouldn't wait: every simulated picture has a usual size. */
export const openPicture = () => ({ metadata: async () => ({ width: 1_024, height: 1_024 }) });
