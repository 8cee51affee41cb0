/** Every piece of the kit on one page, for development: `npm run dev`, then /factory/kit.html. */
import { pause } from './pause'
import './look.css'
import './kit.css'
import { render } from 'lit-html'
import {
  html,
  actionBar,
  actions,
  button,
  decision,
  link,
  step,
  ways,
  callout,
  card,
  empty,
  facts,
  failed,
  fold,
  loading,
  locked,
  notes,
  page,
  toast,
} from './page'
import { asOptions, chips, search, tabs } from './choices'
import { ask, askText, menu, myConfirm, say, sheet } from './dialogs'
import {
  barRow,
  columns,
  kpi,
  kpis,
  progress,
  shares,
  tag,
  entrances,
  row,
  rows,
  tiles,
  timeline,
} from './records'
import { saveCsv } from './files'
import { field, form } from './form'
import { copyText } from './links'
import { choosePicture, photoRow } from './pictures'
import { printPage, printTable } from './print'
import { qrCanvas } from './qr'
import { table } from './table'

/**
 * The table, the CSV export, the printout and the choices of `out` all read this list. Only the
 * table is narrowed by the search; export and print take all three records. `short` is set by hand
 * rather than worked out from `qty`, and picks the red or the green tag.
 */
const STOCK = [
  { sku: '157g 铜版纸', place: '原料仓', qty: 1240, short: false },
  { sku: 'PUR 胶', place: '原料仓', qty: 36, short: true },
  { sku: '封面半成品', place: '线边仓', qty: 8600, short: false },
]
/**
 * The choices of 跟单 in `order`. Its preset, 李工, is written out there again, so a name changed here
 * has to be changed there too.
 */
const PEOPLE = ['王厂长', '李工', '赵会计', '孙主管', '周机长']

/**
 * Taken from the address, as in `?theme=dark`, and `light` when the parameter is absent. The text
 * isn't checked against the two chips, so another value reaches `data-theme` as it stands.
 */
let theme = new URLSearchParams(location.search).get('theme') ?? 'light'
/**
 * This and the next three lines outlive a draw: a handler changes one of them and calls `draw`
 * again. The chosen tab only changes which tab is marked; the rows below stay the same.
 */
let part = '待我审批'
let kind = '全部'
/**
 * Unlike `part` and `kind`, this one changes what is shown: it narrows the stock table and its
 * total.
 */
let query = ''

/**
 * Made once, outside `draw`, and shared by the sheet of `newStockOut` and the centred dialog, so
 * both work on the same form. The hint is fixed text and doesn't follow the chosen material.
 */
const out = form({
  sku: field.select(
    '物料',
    STOCK.map(({ sku }) => sku),
    { required: true },
  ),
  qty: field.number('数量', { required: true, above: 0, hint: '现有 1,240' }),
})

/**
 * Opens the shared form in a sheet. The button 底部表单 and all four tiles lead here, whatever their
 * labels say.
 */
function newStockOut() {
  out.sheet('新增出库', '确认出库', async ({ sku, qty }, box) => {
    // Nothing is sent and `STOCK` stays as it is. The sheet remains open during this wait, because
    // it is closed only afterwards.
    await pause(800)
    box.close()
    toast(`✅ ${sku} 已出库 ${qty}`)
    // The next opening uses the same `out`, so it is reset once the values have been used. `sku`
    // and `qty` were taken out before, which is why the message above can still name them.
    out.reset()
  })
}

/**
 * Made once outside `draw`, because the signature pad holds its strokes itself and a new form on
 * each redraw would lose them. The keys matter further down: `live` reads `goods` with its `qty`
 * and `price`, and the submit handler replaces `sign` by "…" before it shows the values.
 */
const order = form({
  customer: field.text('客户', { required: true, hint: '单位全称' }),
  kind: field.one('类型', ['画册', '包装盒', '标签', '手提袋'], { required: true, value: '画册' }),
  due: field.date('交期', { required: true, value: '2026-12-30' }),
  month: field.month('账期', { value: '2026-12' }),
  at: field.time('送货时间'),
  people: field.many('跟单', PEOPLE, { value: ['李工'] }),
  urgent: field.toggle('加急', { note: '加急单排在当天最前' }),
  goods: field.rows('明细', {
    name: field.text('品名', { required: true }),
    qty: field.number('数量', { required: true, above: 0 }),
    price: field.number('单价', { required: true, min: 0 }),
  }),
  photos: field.photos('样品照片', { max: 3 }),
  sign: field.signature('签名'),
  note: field.text('备注', { lines: 3, max: 200 }),
})

/**
 * Builds the whole page from the four variables above and hands it to lit-html, which updates the
 * page already there. Nothing watches the variables, so each handler has to assign first and then
 * call this.
 */
function draw() {
  // The attribute sits on the root element, outside the body that is rendered below, so the
  // template can't set it.
  document.documentElement.dataset.theme = theme
  // An empty query matches every record. Case counts: "PUR" leaves one record and a total of 36,
  // while "pur" leaves none, so the table shows its `none` text and drops the total line.
  // Unfiltered, the total is 1240 + 36 + 8600 = 9,876.
  const found = STOCK.filter(({ sku }) => sku.includes(query))
  render(
    page(
      {
        back: ['返回工作台', () => toast('返回')],
        title: '🧩 界面组件',
        sub: '每个页面都由它们组成',
        tools: chips(asOptions(['light', 'dark']), theme, (key) => ((theme = key), draw())),
      },
      kpis(
        kpi('今日产量', '186,000', '印', '较昨日 +4.2%'),
        kpi('在制工单', 12, '张', '2 张今天到期'),
        kpi('待我审批', 5, '份', '最早已等 6 小时', 'wn'),
        kpi('低于安全库存', 3, '种', 'PUR 胶最紧', 'dn'),
      ),
      tabs(asOptions(['待我审批', '我发起的', '已处理', '抄送我的']), part, (key) => ((part = key), draw())),
      search(query, '搜索物料', (text) => ((query = text), draw())),
      chips(asOptions(['全部', '请假', '报销', '采购', '加班', '外出', '用印']), kind, (key) => {
        // Assigned before the redraw, which would otherwise mark the old chip again. The rows
        // below aren't filtered by it.
        kind = key
        draw()
      }),
      rows([
        row({
          icon: '🏖',
          title: '请假申请',
          mark: tag('待审批', 'amber'),
          text: ['李工 · 印刷车间', '事假 2 天（12-28 至 12-29）'],
          end: '2 小时前',
          // Runs for a tap on the row or its title, but not for one on the two buttons below,
          // which keep their own actions.
          open: () => toast('打开请假申请'),
          buttons: decision(['驳回', () => toast('已驳回')], ['✅ 通过', () => pause(900)], 'small'),
        }),
        row({
          icon: '💰',
          title: '费用报销',
          mark: [tag('已超时', 'red'), tag('自定色', '#0ea5e9')],
          text: '赵会计 · 财务部 · 差旅费 ¥1,860.00',
          end: 'C-2612-014',
          edge: 'red',
          // Having `open` but no `ticked`, this row ends in "C-2612-014 ›". The two rows after it
          // set `ticked`, even to false, and so get a tick box and no arrow.
          open: () => toast('打开费用报销'),
        }),
        row({ icon: '王', title: '王厂长', text: '总经办', ticked: true, open: () => toast('王厂长') }),
        row({ icon: '李', title: '李工', text: '印刷车间', ticked: false, open: () => toast('李工') }),
      ]),
      html`<div class="two">
        ${card(
          '库存台账',
          table(
            found,
            [
              ['物料', ({ sku }) => sku],
              ['仓库', ({ place }) => place],
              ['数量', ({ qty }) => qty, 'n'],
              ['状态', ({ short }) => (short ? tag('偏低', 'red') : tag('充足', 'green'))],
              ['操作', ({ sku, qty }) => step('出库', () => toast(`出库 ${sku}`), qty > 0)],
            ],
            {
              open: ({ sku }) => toast(`打开 ${sku}`),
              total: ['合计', '', found.reduce((sum, { qty }) => sum + qty, 0), '', ''],
              none: '没有匹配的物料',
            },
          ),
          link('全部 ›', () => toast('全部')),
        )}
        ${card(
          '订单进度',
          timeline([
            { title: '已排产', text: '12-24 09:10 · 生产部', colour: 'green' },
            { title: '印刷中', text: '已完成 12,400 / 20,000', colour: 'blue' },
            { title: '待装订', text: '预计 12-27' },
          ]),
        )}
        ${card('产线负荷', [
          barRow('对开四色机', 86, 100, 'blue', '86%'),
          barRow('覆膜一线', 64, 100, 'green', '64%'),
          barRow('装订二线', 1, 100, 'amber', '1%'),
          progress(62, 100, 'pur'),
          shares([55, 'green'], [30, 'amber']),
        ])}
        ${card(
          '近七日产量（千印）',
          columns([
            ['12-20', 162],
            ['12-21', 170],
            ['12-22', 88, 'amber'],
            ['12-23', 175],
            ['12-24', 181],
            ['12-25', 0, 'gray'],
            ['12-26', 186, 'green'],
          ]),
        )}
        ${card(
          '单据',
          facts(['单号', 'CG-2612-007'], ['供应商', '晨光纸业有限公司'], ['金额', '¥18,600'], ['备注', '']),
        )}
        ${card(
          '功能',
          tiles([
            { icon: '📋', label: '销售订单', open: newStockOut },
            { icon: '🏭', label: '生产执行', open: newStockOut, count: 3 },
            { icon: '📦', label: '新增出库', open: newStockOut },
            { icon: '🛒', label: '采购', open: newStockOut, count: 120 },
          ]),
        )}
      </div>`,
      callout('✓ 已核对 12 张发票，金额一致', 'green'),
      callout('⚠ 157g 铜版纸按当前用量还能用 3 天', 'amber'),
      card(
        '新建订单',
        order.view(
          '提交订单',
          (values) => say(JSON.stringify(values, (key, value) => (key === 'sign' ? '…' : value), 1)),
          {
            // Works out the total under the form from the values as they stand, before they are
            // complete or valid.
            live: ({ goods }) => {
              // A line whose quantity or price is still undefined counts as 0 instead of turning
              // the sum into NaN. With 200 at 1.5 and a second line without a price, the sum is
              // 300.
              const sum = goods.reduce((sum, { qty = 0, price = 0 }) => sum + qty * price, 0)
              // Two decimals in every case: that sum reads ¥300.00, and a form without lines
              // ¥0.00.
              return callout(`合计 ¥${sum.toFixed(2)}`)
            },
            beside: button('重填', order.reset),
          },
        ),
      ),
      card('弹出层', [
        html`<div class="buttons">
          ${button('底部表单', newStockOut, 'small')}
          ${button('消息', () => say('已导出：订单.csv\n共 12 条'), 'small')}
          ${button('确认', () => ask('确认退出登录？'), 'small')}
          ${button('输入', () => askText('给这份模板起个名字', '月度盘点'), 'small')}
          ${button('删除', () => myConfirm('删除模板', '删除后不能恢复', '删除', () => toast('已删除')), 'small danger')}
          ${button(
            '菜单',
            () =>
              menu('王厂长', [
                ['发消息', () => toast('发消息')],
                ['移出群聊', () => toast('已移出'), 'danger'],
              ]),
            'small',
          )}
          ${button('居中对话框', () => sheet('登记访客', () => out.view('保存', () => pause(500)), { as: 'box' }), 'small')}
          ${button('成功提示', () => toast('✅ 已保存'), 'small')}
          ${button('失败提示', () => toast('库存不足，还差 120 张', false), 'small')}
        </div>`,
      ]),
      card('文件与复制', [
        html`<div class="buttons">
          ${button('导出 CSV', () => saveCsv('库存.csv', [['物料', '数量'], ...STOCK.map(({ sku, qty }) => [sku, qty])]), 'small')}
          ${button('打印', () => printPage('库存台账', printTable([['物料', '数量'], ...STOCK.map(({ sku, qty }) => [sku, qty])])), 'small')}
          ${button('复制链接', () => copyText('https://example.com/a', '链接已复制'), 'small')}
          ${button('选头像', async () => toast((await choosePicture({ square: 200 })) ? '已选' : '未选'), 'small')}
        </div>`,
        qrCanvas('RTS-BOM-1-1', 160),
        photoRow(['icons/icon-192.png', 'icons/icon-512.png']),
      ]),
      html`<div class="two">
        ${card('加载中', loading())}
        ${card(
          '失败',
          failed('网络错误', () => toast('重试')),
        )}
        ${card(
          '空',
          empty(
            '暂无抄送给你的单据',
            button('去看全部', () => {}, 'small'),
          ),
        )}
        ${locked('成本数据仅管理层可见', '需要查看请联系管理员')}
      </div>`,
      fold('流转记录', notes('打印后贴到每台设备/工位', '员工用手机扫一下就能报工'), true),
      ways(
        button('保质期预警', () => {}),
        button('类别管理', () => {}),
        button('价格走势', () => {}),
      ),
      actions(
        button('取消', () => {}),
        button('保存', () => pause(900), 'main', '保存中…'),
      ),
      entrances(
        ['⏰', '考勤统计', '今日到岗 · 部门出勤', () => {}],
        ['📝', '请假审批', '待批 2 单', () => {}],
      ),
      actionBar(decision(['✖ 驳回', () => toast('已驳回')], ['✅ 通过', () => pause(900)])),
    ),
    document.body,
  )
}

// Importing the module is enough to draw the page, which the accessibility test relies on. The
// call has to come after the variables and both forms, since `draw` reads them and they can't be
// used before their declarations have run.
draw()
