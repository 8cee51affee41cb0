/** The demonstration's groups. They live on the device alone, where their members can be changed. */
import type { Chat, Membership } from './chats'

export const GROUPS: Record<string, Membership & Pick<Chat, 'name' | 'type'>> = {
  all: {
    name: '全员群',
    type: '群聊',
    owner: '岚峪',
    admin: ['陈国梁'],
    members: ['岚峪', '陈国梁', '赵永福', '孙立新', '周建军', '李小满', '吴晓燕', '郑文静', '王立民'],
  },
  print: {
    name: '印刷车间群',
    type: '部门',
    owner: '周建军',
    admin: [],
    members: ['周建军', '岚峪', '陈国梁', '王立民'],
  },
}

/** As the device has changed it, or else as the group began. */
export const membershipOf = ({ id, membership }: Chat): Membership =>
  membership ?? GROUPS[id] ?? { owner: '—', admin: [], members: [] }
