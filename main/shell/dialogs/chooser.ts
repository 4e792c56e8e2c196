// Choosing files without any program of the system: the browser's own dialog, which a file field in the page opens.

import type { Filter } from '../types'
import type { AppWindow } from '../window/window'

interface Choice {
  multiple?: boolean
  filters?: Filter[]
}

export function chooseInPage(
  window: AppWindow,
  { multiple = false, filters = [] }: Choice,
): Promise<string[]> {
  const accept = filters.flatMap(({ extensions }) => extensions.map(extension => `.${extension}`)).join()
  return window.chosenPaths(`(${chooseFiles})(${JSON.stringify({ multiple, accept })})`)
}

/** Runs in the page, in the shell's own script world. */
function chooseFiles(options: { multiple: boolean; accept: string }): Promise<File[]> {
  const field = Object.assign(document.createElement('input'), { type: 'file', ...options })
  return new Promise(resolve => {
    field.addEventListener('change', () => resolve([...(field.files ?? [])]))
    field.addEventListener('cancel', () => resolve([]))
    field.click()
  })
}
