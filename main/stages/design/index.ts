// What the rest of the main process may use of the stages that design the product: its brand and its screens.

/** Once, at start-up. */
export function registerDesignStages(): void {}
