/** What the project’s stages have produced. */
import { FileStack } from 'lucide-react'
import { ComingScreen } from '../../ui/app/coming-screen'

export const ArtifactsScreen = () => (
  <ComingScreen name="Artifacts" icon={FileStack} purpose="What the project’s stages have produced." />
)
