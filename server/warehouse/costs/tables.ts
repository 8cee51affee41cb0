/** The tables of what goods in stock have cost, and of the invoices that have told it. */
import { madeIn } from '../../base/made-in'

export const valueTables = [
  ...madeIn(
    7,
    // `last` is what one had cost when the last of them left, in cents. Goods that come back are worth that.
    // `work` is what the work on them has cost, which the value doesn't hold.
    `create table stock_values (
    company bigint not null, sku text not null, qty double precision not null, cents bigint not null,
    last double precision not null default 0, made double precision not null default 0,
    work double precision not null default 0, primary key (company, sku))`,
    `create table stock_unbooked (
    company bigint not null, month text not null, cause text not null, cents bigint not null,
    primary key (company, month, cause))`,
    `create table stock_settled (
    company bigint not null, settlement bigint not null, month text not null, cause text not null,
    cents bigint not null, primary key (company, settlement, month, cause))`,
  ),
  // Until this step, `work` was that on one of them, in yuan.
  `update stock_values set work = round(work * (qty - made) * 100);
  alter table stock_values drop column made`,
  // Until this step, a delivery's goods had left for the whole order.
  `update stock_docs set record = no where undo like 'delivery %' and reason in ('sale', 'sold')`,
]

export const invoicedTables = [
  ...madeIn(
    11,
    // What the vouchers of invoices have changed in the cost of the papers (`doc`) of what was bought. So much `more` than by
    // their order is owed for them.
    `create table stock_invoiced (
      company bigint not null, id bigint not null, voucher bigint not null, doc bigint not null, vid text not null,
      sku text not null, bought bigint not null, cents bigint not null, told bigint not null default 0,
      more bigint not null default 0, primary key (company, id));
    create index stock_invoiced_by_voucher on stock_invoiced (company, voucher);
    create index stock_invoiced_by_doc on stock_invoiced (company, doc)`,
  ),
  `alter table stock_invoiced add column seller text not null default '';
  create index stock_invoiced_by_seller on stock_invoiced (company, vid, seller, id) where seller <> ''`,
  `drop index stock_docs_returned;
  alter table stock_docs drop column share;
  create index stock_docs_by_work on stock_docs (company, record) where reason in ('issue', 'line', 'made');
  create index stock_docs_by_order on stock_docs (company, order_no) where order_no <> ''`,
  // What the work on the goods has cost, in yuan, beside their material.
  `alter table stock_docs add column work double precision not null default 0`,
]
