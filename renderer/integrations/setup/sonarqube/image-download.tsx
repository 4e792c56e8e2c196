/** The button that downloads the Docker image of SonarQube’s MCP server, also to replace a damaged copy. */
import { Download, X } from 'lucide-react'
import type { SonarFacts } from '../../../../common/connections'
import { Button } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import styles from './sonarqube.module.css'

interface ImageDownloadProps {
  image: NonNullable<SonarFacts['image']>
  tool: McpToolController
}

/**
 * Shows the command next to the button that does the download. For a damaged image it starts with
 * docker image rm, so that the broken copy is removed before the pull.
 */
export function ImageDownload({ image: { name, damaged }, tool }: ImageDownloadProps) {
  // During the download the only thing offered is to cancel it. Any other operation leaves the
  // download button visible but disabled.
  if (tool.busy === 'install') {
    return (
      <Button icon={X} onClick={tool.cancel}>
        Cancel download
      </Button>
    )
  }
  return (
    <>
      <code className={styles.command}>
        {damaged && `docker image rm ${name} && `}docker pull {name}
      </code>
      <Button
        variant="primary"
        icon={Download}
        disabled={tool.busy !== null}
        onClick={() => void tool.installServer()}
      >
        {damaged ? 'Download the image again' : 'Download the MCP server image'}
      </Button>
    </>
  )
}
