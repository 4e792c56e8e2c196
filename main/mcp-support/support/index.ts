// The channels of remote support, and when a session ends by itself.

export function registerRemoteSupport(): void {}
