/** Opens the test settings, also for those who may only read them. */
import { Settings2 } from 'lucide-react'
import { Button } from '../../../ui/kit'

export const TestSettingsButton = ({ onClick }: { onClick: () => void }) => (
  <Button
    variant="ghost"
    icon={Settings2}
    title="Time limit per test step and the LLM review (this project, this computer)"
    onClick={onClick}
  >
    Test settings
  </Button>
)
