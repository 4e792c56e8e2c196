/** Whether what the window shows can be used by everybody. */
import axe from 'axe-core'
import { expect } from 'vitest'

export async function expectAccessible() {
  // Half faded in, no text has its contrast yet. Spinners never end.
  const fading = document.getAnimations().filter(({ effect }) => effect?.getTiming().iterations !== Infinity)
  await Promise.allSettled(fading.map(animation => animation.finished))
  const { violations } = await axe.run(document.body, { resultTypes: ['violations'] })
  expect(
    violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .map(({ id, nodes }) => [id, nodes.map(node => node.html)]),
  ).toEqual([])
}
