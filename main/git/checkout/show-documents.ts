import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ask, type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'

const DOCUMENTS = '.vask'

/** In a checkout that has only some of the repository's files, the stages' documents would vanish at the next switch. */
export async function showDocuments(handle: CheckoutHandle): Promise<void> {
  const shown = handle.sparse && (await readFile(join(handle.gitDir, 'info', 'sparse-checkout'), 'utf8'))
  if (!shown || shown.includes(`/${DOCUMENTS}/`)) return
  const isOn = async (setting: string) =>
    (await ask(handle, ['config', '--type=bool', setting]))?.trim() === 'true'
  if (!(await isOn('core.sparseCheckout'))) return
  const folder = (await isOn('core.sparseCheckoutCone')) ? DOCUMENTS : `/${DOCUMENTS}/`
  await must(handle, ['sparse-checkout', 'add', folder], { timeoutMs: WORK_TREE_TIMEOUT_MS })
}
