// The application of the stages' tests, and somebody in it who looks after the AI teammates when they are told to.

import { laterOperations } from '../../stages/whole-applications/application.fixture'
import { registerTeammates } from '../teammates'
import { lookAfterTeammates } from './pass'

registerTeammates()
laterOperations['look after teammates'] = lookAfterTeammates
