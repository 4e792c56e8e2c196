import type { TabItem } from '../../../ui/kit'

/** The tab to show: the chosen one, or the first while the chosen one is disabled. Nobody has to choose again afterwards. */
export const openTab = <T extends string>(tabs: TabItem<T>[], chosen: T): T =>
  tabs.find(({ id, disabled }) => id === chosen && !disabled)?.id ?? tabs[0]!.id
