/** The views of a check. Other screens lead to one of them by its name in the address. */
export const TABS = [
  { id: 'findings', label: 'Findings' },
  { id: 'log', label: 'Log' },
  { id: 'output', label: 'Output' },
  { id: 'config', label: 'Config' },
] as const

export type Tab = (typeof TABS)[number]['id']

export const tabOf = (name: string | null): Tab => TABS.find(({ id }) => id === name)?.id ?? 'findings'
