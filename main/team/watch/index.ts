// Asks the service in turns for what the user is to be told.

/** Once, at start-up. */
export function startWatching(): void {}
