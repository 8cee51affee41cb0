import { screens as enterprise } from './enterprise/screens'
import { screens as messaging } from './messaging/screens'
import { screens as org } from './org/screens'
import { screens as floor } from './production/floor/screens'
import { screens as workbench } from './workbench/screens'

/** Every screen by its name: one flat namespace, from which `show` is typed. */
export const screens = {
  ...enterprise,
  ...floor,
  ...messaging,
  ...org,
  ...workbench,
}
