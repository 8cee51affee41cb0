/** The tables of accounts, companies, memberships and sessions. */
import { madeIn } from '../base/made-in'

export const sessionTables = madeIn(
  5,
  // `own_password`: the user chose the password after proving the phone by SMS, so nobody else knows it. `works`: the member's
  // record says that they work here; who has left may still have an account.
  `create table companies (
    id bigint primary key, name text not null, short_name text not null, industry text not null,
    logo text not null default '', platform bigint not null default 0, verify_status bigint not null default 0,
    official_tag text not null default '', agent_id bigint not null default 0, created_at bigint not null,
    profile text not null default '{}');
  create table users (
    id bigint primary key, phone text unique, account text unique, password text not null,
    status bigint not null default 1, created_at bigint not null, own_password bigint not null default 0,
    must_change bigint not null default 0);
  create table members (
    company bigint not null, user_id bigint not null, name text not null, role text not null,
    owner bigint not null default 0, dept text not null default '', pos text not null default '',
    role_id bigint, status bigint not null default 1, entered_at bigint not null default 0,
    avatar text not null default '', new_phone text, see_price bigint not null default 0,
    own_name bigint not null default 0, works bigint not null default 1, dept_id bigint not null default 0,
    primary key (company, user_id));
  create index members_by_user on members (user_id);
  create table roles (
    company bigint not null, id bigint not null, name text not null, note text not null, perms text not null,
    primary key (company, id), unique (company, name));
  create table sessions (
    token text primary key, user_id bigint not null, company bigint not null, device_type text not null,
    device_id text not null, device_name text not null, created_at bigint not null, last_at bigint not null);
  create index sessions_by_user on sessions (user_id);
  create table tickets (
    token text primary key, purpose text not null, data text not null, expires_at bigint not null, user_id bigint);
  create table attempts (name text primary key, count bigint not null, until bigint not null);
  create table invites (
    id text primary key, company bigint not null, phone text not null, name text not null, dept text not null,
    pos text not null, role text not null, created_at bigint not null, inviter bigint);
  create index invites_by_phone on invites (phone)`,
  // A number that a colleague has entered signs its holder in only once they have confirmed it.
  `create index members_by_new_phone on members (new_phone)`,
)
