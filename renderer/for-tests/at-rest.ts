/** Waits until everything has glided or faded into its place. Spinners never end. */
export async function atRest(): Promise<void> {
  const moving = document.getAnimations().filter(({ effect }) => effect?.getTiming().iterations !== Infinity)
  await Promise.allSettled(moving.map(animation => animation.finished))
}
