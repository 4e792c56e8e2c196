// What the user wants to be told, the inbox that keeps it, and the notices on the desktop.

/** Once, at start-up. */
export function registerNotices(): void {}
