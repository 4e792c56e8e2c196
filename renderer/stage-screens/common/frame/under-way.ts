/**
 * What this window has asked for and not been answered yet. It outlives the screen that asked: whoever comes back to it
 * sees that it is still under way, and doesn't ask again.
 */
import { sharedValue, useShared } from '../../../ui/data/shared-value'

const asked = sharedValue<readonly string[]>([])

export function useUnderWay(what: string) {
  const isUnderWay = useShared(asked).includes(what)
  async function during<T>(request: Promise<T>): Promise<T> {
    asked.set([...asked.get(), what])
    try {
      return await request
    } finally {
      const all = asked.get()
      asked.set(all.toSpliced(all.indexOf(what), 1))
    }
  }
  return [isUnderWay, during] as const
}
