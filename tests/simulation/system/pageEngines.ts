// Replaces the video and pose engines that the agent's local steps load. They need a browser, and no flow uses them.

function unavailable(): never {
  throw new Error('This engine is not simulated');
}

export { unavailable as detectOutfitPoseSignature, unavailable as trimMp4 };
