// The members of the workspace: who is there, and what they tell each other.

/** Once, at start-up. */
export function registerPeople(): void {}
