// Conversations with an AI teammate.

/** Once, at start-up. */
export function registerTalk(): void {}
