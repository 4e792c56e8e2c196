/** How long ago something was, kept right while it is looked at. */
import { useNow } from '../../ui/data'
import { relativeTime } from '../../ui/format'

export const Ago = ({ at }: { at: string }) => relativeTime(at, useNow(true, 30_000))
