/** What else there is to know about a program’s copies on this machine: newer ones, other ones, broken ones. */
import { Info, TriangleAlert } from 'lucide-react'
import { Fragment } from 'react'
import type { Binary, ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import type { LocalToolController } from '../../controllers/local-tool'
import { BreakableText, Note } from '../pieces'

interface CopyNotesProps {
  status: ToolStatus
  npmPackage?: string
  tool: LocalToolController
}

export function CopyNotes({ status, npmPackage, tool }: CopyNotesProps) {
  const { product, binary, others, update, installers } = status
  const installed = status.state === 'ready'
  const working = installed ? others.filter(copy => copy.ok) : []
  const broken = others.filter(copy => !copy.ok)
  const fromNpm = npmPackage && broken.some(copy => copy.source === 'npm')
  const installer = installers.find(({ method }) => method === binary?.source) ?? installers[0]
  return (
    <>
      {update && installed && (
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
          {installed ? 'Also found' : 'Another'}{' '}
          {broken.length === 1 ? 'copy that fails' : 'copies that fail'} to start: <Copies of={broken} />.{' '}
          {installed && 'Your terminal may run it instead — '}
          {installed ? 'remove' : 'Remove'} it
          {fromNpm && (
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

const Copies = ({ of, withVersion = false }: { of: Binary[]; withVersion?: boolean }) =>
  of.map(({ path, version }, at) => (
    <Fragment key={path}>
      {at > 0 && ', '}
      <BreakableText text={withVersion && version ? `${path} (${version})` : path} />
    </Fragment>
  ))
