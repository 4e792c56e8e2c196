import type { TabItem } from '../../../ui/kit'

/** The chosen tab, or the first while that one is off; the choice itself stays. */
export const openTab = <T extends string>(tabs: TabItem<T>[], chosen: T): T =>
  tabs.find(({ id, disabled }) => id === chosen && !disabled)?.id ?? tabs[0]!.id
