// Gives AI teammates the stages that they own, and follows their work.

/** Once, at start-up. */
export function startOrchestrator(): void {}
