// The tray of Linux desktops: an item that the panel's watcher is told of, and its menu, both read over D-Bus.
import { basename, dirname, extname } from 'node:path';
import { interface as dbusInterface, Message, Variant } from '@jellybrick/dbus-next';
import { openSessionBus } from './session-bus.ts';
import type { TrayIcon, TrayOptions } from './tray-icon.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/MenuBar';
const READ = dbusInterface.ACCESS_READ;

/**
 * Gives null without a session bus, and also when a request fails or stays unanswered for five
 * seconds. The connection is closed in that case, so nothing stays exported.
 */
export async function showStatusItem(name: string, options: TrayOptions): Promise<TrayIcon | null> {
  const session = openSessionBus();
  if (!session) return null;
  const { bus, inTime, call } = session;
  try {
    // Both objects are in place before the watcher hears of them, because a panel may read them as
    // soon as the item is registered.
    bus.export(ITEM_PATH, createItem(name, options));
    bus.export(MENU_PATH, createMenu(options.menu));
    // Process 4242 asks for org.kde.StatusNotifierItem-4242-1. The watcher gets this name and
    // finds the item by it.
    const own = `org.kde.StatusNotifierItem-${process.pid}-1`;
    await inTime(bus.requestName(own, 0));
    await call(
      new Message({
        destination: WATCHER,
        path: '/StatusNotifierWatcher',
        interface: WATCHER,
        member: 'RegisterStatusNotifierItem',
        signature: 's',
        body: [own],
      }),
    );
    // The bus drops the name and the objects together with the connection, so nothing has to be
    // taken back one by one.
    return { remove: () => bus.disconnect() };
  } catch {
    bus.disconnect();
    return null;
  }
}

type Members = Parameters<typeof dbusInterface.Interface.configureMembers>[0];

/** An object of the bus: its members are told by their signatures. */
export function exported(interfaceName: string, values: object, members: Members) {
  // A new class for each call, since the members are noted on its prototype: with a shared one,
  // the item and the menu would mix theirs.
  class Exported extends dbusInterface.Interface {}
  Object.assign(Exported.prototype, values);
  Exported.configureMembers(members);
  // The constructor of the package hides what it has just been told of the class.
  const { $methods, $properties } = Exported.prototype;
  return Object.assign(new Exported(interfaceName), { $methods, $properties });
}

/**
 * Makes each signature a property that can only be read: { Version: 'u' } becomes { Version: {
 * signature: 'u', access: READ } }.
 */
const properties = (signatures: Record<string, string>) =>
  Object.fromEntries(
    Object.entries(signatures).map(([name, signature]) => [name, { signature, access: READ }]),
  );

function createItem(name: string, { icon, tooltip, onClick }: TrayOptions) {
  // The panel looks an icon up by name within a folder: /usr/share/fabrio/fabrio.png becomes the
  // name fabrio and the folder /usr/share/fabrio.
  const iconName = basename(icon, extname(icon));
  return exported(
    'org.kde.StatusNotifierItem',
    {
      Category: 'ApplicationStatus',
      Id: name,
      Title: name,
      Status: 'Active',
      IconName: iconName,
      IconThemePath: dirname(icon),
      ToolTip: [iconName, [], tooltip, ''],
      ItemIsMenu: false,
      Menu: MENU_PATH,
      Activate: onClick,
      SecondaryActivate: onClick,
      // The panel draws the menu itself from what lies at MENU_PATH. The method is there so that a
      // call to it gets a reply.
      ContextMenu() {},
      Scroll() {},
    },
    {
      properties: properties({
        Category: 's',
        Id: 's',
        Title: 's',
        Status: 's',
        IconName: 's',
        IconThemePath: 's',
        ToolTip: '(sa(iiay)ss)',
        ItemIsMenu: 'b',
        Menu: 'o',
      }),
      methods: {
        Activate: { inSignature: 'ii' },
        SecondaryActivate: { inSignature: 'ii' },
        ContextMenu: { inSignature: 'ii' },
        Scroll: { inSignature: 'is' },
      },
    },
  );
}

type Entry = { label: string; run?(): void };
/**
 * Children are layouts again, each wrapped in a Variant as the signature av demands.
 */
type Layout = [id: number, properties: Record<string, Variant>, children: Variant[]];

/**
 * Two groups of one entry each become [first, null, second] with the numbers 1, 2 and 3; null
 * stands for the separator.
 */
function createMenu(groups: TrayOptions['menu']) {
  // Entries have the numbers from 1; the menu itself is 0.
  const entries: (Entry | null)[] = groups.flatMap((group, place) => [
    ...(place > 0 ? [null] : []),
    ...group,
  ]);
  const propertiesOf = (id: number): Record<string, Variant> => {
    // For 0 this reads entries[-1], which is undefined, so the menu itself has to be told apart
    // before the separators. A number beyond the end passes for a separator, too.
    const entry = entries[id - 1];
    if (id === 0) return { 'children-display': new Variant('s', 'submenu') };
    if (!entry) return { type: new Variant('s', 'separator') };
    // A menu takes a single underscore as the mark of an access key; doubled, it is shown as one.
    return { label: new Variant('s', entry.label.replaceAll('_', '__')) };
  };
  // Goes one level deep: only the menu itself has children. How deep the caller wants to look, and
  // for which properties, isn't considered.
  const layout = (id: number): Layout => [
    id,
    propertiesOf(id),
    id === 0 ? entries.map((_, place) => new Variant('(ia{sv}av)', layout(place + 1))) : [],
  ];
  const event = (id: number, kind: string) => {
    // Other kinds, such as hovering, do nothing; neither do separators and unknown numbers, which
    // have no run.
    if (kind === 'clicked') entries[id - 1]?.run?.();
  };
  return exported(
    'com.canonical.dbusmenu',
    {
      Version: 3,
      Status: 'normal',
      TextDirection: 'ltr',
      IconThemePath: [],
      // The revision stays 1, because the entries don't change once the menu is made.
      GetLayout: (parent: number) => [1, layout(parent)],
      // An empty list asks for all entries: with three of them, 1, 2 and 3, but not the menu
      // itself.
      GetGroupProperties: (ids: number[]) =>
        (ids.length ? ids : entries.map((_, place) => place + 1)).map((id) => [id, propertiesOf(id)]),
      // The reply must hold a Variant, so a property that isn't there comes as an empty text.
      GetProperty: (id: number, name: string) => propertiesOf(id)[name] ?? new Variant('s', ''),
      Event: event,
      EventGroup(events: [id: number, kind: string][]) {
        for (const [id, kind] of events) event(id, kind);
        return [];
      },
      // False tells the panel that the layout it has is still good.
      AboutToShow: () => false,
      AboutToShowGroup: () => [[], []],
    },
    {
      properties: properties({ Version: 'u', Status: 's', TextDirection: 's', IconThemePath: 'as' }),
      methods: {
        GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
        GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
        GetProperty: { inSignature: 'is', outSignature: 'v' },
        Event: { inSignature: 'isvu' },
        EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
        AboutToShow: { inSignature: 'i', outSignature: 'b' },
        AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
      },
    },
  );
}
