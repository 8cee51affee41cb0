import { type Static, Type } from '@sinclair/typebox'
import { Figure, Filled, OneOf, Text } from '../schemas'
import { CONTRACT_STATES } from './choices'
import type { Balance, Leave } from './requests'
import type { Tally } from './statistics'

const newcomer = {
  name: Text('姓名', 50),
  ph: Text('手机号', 30),
  dept: Text('部门', 50),
  pos: Text('岗位', 50),
  join: Text('入职日期', 20),
}

export const NewEmployee = Type.Object({
  no: Filled('工号', 20),
  ...newcomer,
  cst: OneOf('合同状态', CONTRACT_STATES),
  emg: Text('紧急联系人'),
})

export type NewEmployee = Static<typeof NewEmployee>

export const Import = Type.Object({
  rows: Type.Array(Type.Object({ ...newcomer, salary: Figure('基本工资') }), {
    minItems: 1,
    maxItems: 5000,
    title: '员工',
  }),
})

export const OwnEdit = Type.Object({ emg: Text('紧急联系人') })

export interface DossiersApi {
  'POST /hr/emp/add': { body: NewEmployee; data: null }
  /**
   * Numbers the people, and adds the departments that are missing. Somebody who is there already is left out; who came by
   * an account gets their salary and entry date.
   */
  'POST /hr/emp/import': { body: Static<typeof Import>; data: { count: number; filled: number } }
  'POST /hr/emp/own': { body: Static<typeof OwnEdit>; data: null }
  /** `?no=`: what the dossier shows beside the record. */
  'GET /hr/dossier': { data: { month: Tally; annual: Balance['quota']['annual']; lastLeave?: Leave } }
  /** The numbers on the entries of the home screen. */
  'GET /hr/counts': {
    data: Record<'leaves' | 'transfers' | 'overtime' | 'groups' | 'assess' | 'archives', number>
  }
}
