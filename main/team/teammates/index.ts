// The AI teammates of the workspace and their work, as the pipeline service keeps them.

/** Once, at start-up. */
export function registerTeammates(): void {}
