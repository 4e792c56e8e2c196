/** Whether what the window shows can be used by everybody. */
import axe from 'axe-core'
import { expect } from 'vitest'
import { atRest } from './at-rest'

/** What is still on its way when it is looked at first is looked at again. */
export const expectAccessible = () => expect.poll(barriers).toEqual([])

async function barriers() {
  // Half faded in, no text has its contrast yet.
  await atRest()
  // Nothing is fetched: the web fonts' styles lie on another server.
  const { violations } = await axe.run(document.body, { resultTypes: ['violations'], preload: false })
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => [id, nodes.map(node => node.html)])
}
