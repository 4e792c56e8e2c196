/**
 * Notes on the copies of a program: that a newer one is out, and which others are on this computer. Some of them may
 * fail to start.
 */
import { Info, TriangleAlert } from 'lucide-react'
import { Fragment } from 'react'
import type { Binary, ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import type { LocalToolController } from '../../controllers/local-tool'
import { BreakableText, Note } from '../pieces'

interface CopyNotesProps {
  status: ToolStatus
  /**
   * Without it, the note on broken copies doesn't name a command to remove them.
   */
  npmPackage?: string
  tool: LocalToolController
}

/**
 * Shows up to three notes, each on its own condition: an update, other copies that work, and
 * copies that fail. The first two need a program that works itself. The third also appears without
 * one, in other words, because there is then no working copy that the terminal could miss.
 */
export function CopyNotes({ status, npmPackage, tool }: CopyNotesProps) {
  const { product, binary, others, update, installers } = status
  const isInstalled = status.state === 'ready'
  // Other working copies are left out while the program itself is broken or missing, as the note
  // explains which of several working ones runs.
  const working = isInstalled ? others.filter(copy => copy.ok) : []
  // Together with the filter above, this splits the others by whether they start. With one that
  // works and one that fails, an installed program gets both notes.
  const broken = others.filter(copy => !copy.ok)
  // One broken copy from npm is enough for the command, but the catalog has to know the package's
  // name, too.
  const isFromNpm = npmPackage && broken.some(copy => copy.source === 'npm')
  // Updates with what has installed the program.
  const installer = installers.find(({ method }) => method === binary?.source) ?? installers[0]
  return (
    <>
      {update && isInstalled && (
        <Note icon={Info}>
          {product} {update.latest} is available (you have {binary?.version}).{' '}
          <Button
            variant="link"
            disabled={tool.busy !== null}
            onClick={() => installer && tool.install(installer.method)}
          >
            Update
          </Button>
        </Note>
      )}
      {working.length > 0 && (
        <Note icon={Info}>
          Also on {OS.thisDevice}: <Copies of={working} withVersion />. Plovin runs the first one on your
          PATH, like your terminal does.
        </Note>
      )}
      {broken.length > 0 && (
        <Note tone="warning" icon={TriangleAlert}>
          {isInstalled ? 'Also found' : 'Another'}{' '}
          {broken.length === 1 ? 'copy that fails' : 'copies that fail'} to start: <Copies of={broken} />.{' '}
          {isInstalled && 'Your terminal may run it instead — '}
          {isInstalled ? 'remove' : 'Remove'} it
          {isFromNpm && (
            <>
              {' '}
              with <code>npm uninstall -g {npmPackage}</code>
            </>
          )}
          .
        </Note>
      )}
    </>
  )
}

/**
 * Lists paths with commas between them, and the version in brackets if it is asked for and known:
 * "/opt/bin/tool (1.2.0)", otherwise just "/opt/bin/tool". The path is the React key, so it has to
 * be unique within a list.
 */
const Copies = ({ of, withVersion = false }: { of: Binary[]; withVersion?: boolean }) =>
  of.map(({ path, version }, index) => (
    <Fragment key={path}>
      {index > 0 && ', '}
      <BreakableText text={withVersion && version ? `${path} (${version})` : path} />
    </Fragment>
  ))
