import type { ReturnFixTask } from '../../../../main/stages/build/phases/records'

/** The fix to show: the one that the user picked, else what is worked on, comes next, or came last. */
export const focusFix = (tasks: readonly ReturnFixTask[], picked: string | null): ReturnFixTask | null =>
  tasks.find(({ id }) => id === picked) ??
  tasks.find(({ status }) => status === 'in_progress') ??
  tasks.find(({ status }) => status === 'pending') ??
  tasks.at(-1) ??
  null
