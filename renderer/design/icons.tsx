/** Line icons on a grid of 16 pixels. They are decoration: what they stand for is said beside them or by a label. */
import type { ReactNode } from 'react';

export interface IconProps {
  size?: number;
  className?: string;
}
export type Icon = (props: IconProps) => ReactNode;

const icon =
  (...paths: string[]): Icon =>
  ({ size = 16, className }) => (
    <svg
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.5"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      className={className}
    >
      {paths.map(path => (
        <path key={path} d={path} />
      ))}
    </svg>
  );

const circle = (x: number, y: number, r: number) =>
  `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`;
const box = (x: number, y: number, w: number, h: number, r = 1.5) =>
  `M${x + r} ${y}h${w - 2 * r}a${r} ${r} 0 0 1 ${r} ${r}v${h - 2 * r}a${r} ${r} 0 0 1 ${-r} ${r}h${2 * r - w}` +
  `a${r} ${r} 0 0 1 ${-r} ${-r}v${2 * r - h}a${r} ${r} 0 0 1 ${r} ${-r}z`;

export const AlertIcon = icon('M8 2.2 14.3 13.2H1.7z', 'M8 6.5v3', 'M8 11.4v.1');
export const ArrowDownIcon = icon('M8 3v10', 'M4 9l4 4 4-4');
export const ArrowLeftIcon = icon('M13 8H3', 'M7 4 3 8l4 4');
export const ArrowRightIcon = icon('M3 8h10', 'M9 4l4 4-4 4');
export const ArrowUpIcon = icon('M8 13V3', 'M4 7l4-4 4 4');
export const BookIcon = icon(
  'M8 4.2C6.6 3.2 4.6 3 2.2 3v9.2c2.4 0 4.4.2 5.8 1.2 1.4-1 3.4-1.2 5.8-1.2V3C11.4 3 9.4 3.2 8 4.2z',
  'M8 4.2v9.2',
);
export const BrowserIcon = icon(box(1.8, 2.8, 12.4, 10.4), 'M1.8 6.2h12.4');
export const CardIcon = icon(box(1.8, 3.3, 12.4, 9.4), 'M1.8 6.6h12.4', 'M4.3 10h2.4');
export const ChartIcon = icon('M2.5 13.5h11', 'M4.5 10.5v-3', 'M8 10.5v-7', 'M11.5 10.5v-5');
export const ChatIcon = icon(
  'M3.3 2.8h9.4a1.5 1.5 0 0 1 1.5 1.5v5.4a1.5 1.5 0 0 1-1.5 1.5H7l-3 2.5v-2.5h-.7a1.5 1.5 0 0 1-1.5-1.5V4.3a1.5 1.5 0 0 1 1.5-1.5z',
);
export const CheckIcon = icon('M3 8.6l3.2 3.2L13 4.6');
export const ChevronDownIcon = icon('M4 6l4 4 4-4');
export const ChevronRightIcon = icon('M6 4l4 4-4 4');
export const ChevronUpDownIcon = icon('M5 6l3-3 3 3', 'M5 10l3 3 3-3');
export const ClockIcon = icon(circle(8, 8, 6), 'M8 4.8V8l2.2 1.5');
export const CloseIcon = icon('M4 4l8 8', 'M12 4l-8 8');
export const CopyIcon = icon(
  box(5.5, 5.5, 8, 8),
  'M3.4 10.5H3A1.5 1.5 0 0 1 1.5 9V4A1.5 1.5 0 0 1 3 2.5h5A1.5 1.5 0 0 1 9.5 4v-.4',
);
export const DeviceIcon = icon(box(3, 3, 10, 7.2), 'M1.5 12.8h13');
export const DownloadIcon = icon('M8 2.5v7.5', 'M4.8 7 8 10.2 11.2 7', 'M2.8 13.2h10.4');
export const ExternalIcon = icon(
  'M9.5 2.5h4v4',
  'M13.3 2.7 7.6 8.4',
  'M11.5 9.5v2.5a1.5 1.5 0 0 1-1.5 1.5H4A1.5 1.5 0 0 1 2.5 12V6A1.5 1.5 0 0 1 4 4.5h2.5',
);
export const EyeIcon = icon(
  'M1.5 8C3 5.2 5.2 3.7 8 3.7S13 5.2 14.5 8C13 10.8 10.8 12.3 8 12.3S3 10.8 1.5 8z',
  circle(8, 8, 2),
);
export const EyeOffIcon = icon(
  'M6.3 3.9A7 7 0 0 1 8 3.7c2.8 0 5 1.5 6.5 4.3a10 10 0 0 1-1.7 2.3',
  'M4.2 5A9.5 9.5 0 0 0 1.5 8c1.5 2.8 3.7 4.3 6.5 4.3a6.7 6.7 0 0 0 3.3-.8',
  'M2.5 2.5l11 11',
);
export const FileIcon = icon(
  'M9 1.8H4.5A1.5 1.5 0 0 0 3 3.3v9.4a1.5 1.5 0 0 0 1.5 1.5h7a1.5 1.5 0 0 0 1.5-1.5V5.8z',
  'M9 1.8v4h4',
);
export const FolderIcon = icon('M1.8 12.2V3.8h4.4l1.6 1.8h6.4v6.6z');
export const GearIcon = icon(
  'M2 4.5h6',
  'M11.5 4.5H14',
  circle(9.75, 4.5, 1.75),
  'M2 11.5h2.5',
  'M8 11.5h6',
  circle(6.25, 11.5, 1.75),
);
export const GlobeIcon = icon(
  circle(8, 8, 6),
  'M2 8h12',
  'M8 2c2 1.7 2.8 3.7 2.8 6S10 12.3 8 14c-2-1.7-2.8-3.7-2.8-6S6 3.7 8 2z',
);
export const GripIcon = icon('M6 4h.01', 'M10 4h.01', 'M6 8h.01', 'M10 8h.01', 'M6 12h.01', 'M10 12h.01');
export const HelpIcon = icon(circle(8, 8, 6), 'M6.2 6.4a1.8 1.8 0 1 1 2.7 1.6c-.6.3-.9.7-.9 1.3', 'M8 11.3v.1');
export const ImageIcon = icon(box(2, 2.5, 12, 11), circle(5.7, 6, 1.1), 'M2.3 11.7l3.5-3.2 2.4 2 2.6-2.7 3 3');
export const InfoIcon = icon(circle(8, 8, 6), 'M8 7.4v3.5', 'M8 5.1v.1');
export const ListIcon = icon('M5.5 4h8', 'M5.5 8h8', 'M5.5 12h8', 'M2.5 4h.1', 'M2.5 8h.1', 'M2.5 12h.1');
export const LockIcon = icon(box(3.3, 7, 9.4, 6.5), 'M5.3 7V5.2a2.7 2.7 0 0 1 5.4 0V7');
export const MicrophoneIcon = icon(
  'M8 1.8a2 2 0 0 1 2 2v4a2 2 0 0 1-4 0v-4a2 2 0 0 1 2-2z',
  'M3.8 7.6a4.2 4.2 0 0 0 8.4 0',
  'M8 11.8v2.4',
);
export const MinusIcon = icon('M3 8h10');
export const ModelIcon = icon(
  box(4.2, 4.2, 7.6, 7.6),
  'M6.3 1.8v2.4',
  'M9.7 1.8v2.4',
  'M6.3 11.8v2.4',
  'M9.7 11.8v2.4',
  'M1.8 6.3h2.4',
  'M1.8 9.7h2.4',
  'M11.8 6.3h2.4',
  'M11.8 9.7h2.4',
);
export const MoreIcon = icon(
  'M3 8a.5.5 0 1 0 1 0 .5.5 0 1 0-1 0',
  'M7.5 8a.5.5 0 1 0 1 0 .5.5 0 1 0-1 0',
  'M12 8a.5.5 0 1 0 1 0 .5.5 0 1 0-1 0',
);
export const NewChatIcon = icon(
  'M7.5 2.8H4.3a1.5 1.5 0 0 0-1.5 1.5v7.4a1.5 1.5 0 0 0 1.5 1.5h7.4a1.5 1.5 0 0 0 1.5-1.5V8.5',
  'M12 2.3l1.7 1.7L8.6 9.1l-2.2.5.5-2.2z',
);
export const OfflineIcon = icon(
  'M2 6.2a9 9 0 0 1 3-1.8',
  'M8 3.7a9 9 0 0 1 6 2.5',
  'M4.3 8.8a5.5 5.5 0 0 1 2-1.3',
  'M10 7.7a5.5 5.5 0 0 1 1.7 1.1',
  'M8 12.2v.1',
  'M2.5 2.5l11 11',
);
export const PaneIcon = icon(box(1.8, 2.8, 12.4, 10.4), 'M9.3 2.8v10.4');
export const PhoneIcon = icon(box(4.2, 1.8, 7.6, 12.4), 'M7.3 11.8h1.4');
export const PlayIcon = icon('M4.5 2.8v10.4L13 8z');
export const PlugIcon = icon('M5.8 1.8v3', 'M10.2 1.8v3', 'M3.8 4.8h8.4v2.4a4.2 4.2 0 0 1-8.4 0z', 'M8 11.4v2.8');
export const PlusIcon = icon('M8 3v10', 'M3 8h10');
export const PointerIcon = icon('M3 2.8l10 4.2-4.2 1.6L7 13z');
export const PowerIcon = icon('M8 2v5.5', 'M4.6 4.2a5.2 5.2 0 1 0 6.8 0');
export const ReloadIcon = icon('M13.2 8a5.2 5.2 0 1 1-1.6-3.7', 'M13.2 2.2v3.2H10');
export const SearchIcon = icon(circle(7, 7, 4.5), 'M10.4 10.4l3.3 3.3');
export const ShieldIcon = icon('M8 1.8l5.3 1.9v4c0 3-2 5.3-5.3 6.5-3.3-1.2-5.3-3.5-5.3-6.5v-4z');
export const SidebarIcon = icon(box(1.8, 2.8, 12.4, 10.4), 'M6.2 2.8v10.4');
export const SignOutIcon = icon(
  'M6 2.8H4.3a1.5 1.5 0 0 0-1.5 1.5v7.4a1.5 1.5 0 0 0 1.5 1.5H6',
  'M6.8 8h6.7',
  'M10.7 5.2 13.5 8l-2.8 2.8',
);
export const SoundIcon = icon(
  'M2.2 6.2v3.6h2.5L8 12.6V3.4L4.7 6.2z',
  'M10.5 5.8a3 3 0 0 1 0 4.4',
  'M12.4 3.9a5.8 5.8 0 0 1 0 8.2',
);
export const SparkIcon = icon(
  'M8 2.2c.5 3.4 2 5 5.8 5.8-3.8.8-5.3 2.4-5.8 5.8-.5-3.4-2-5-5.8-5.8 3.8-.8 5.3-2.4 5.8-5.8z',
);
export const StopIcon = icon(box(4, 4, 8, 8, 1));
export const TasksIcon = icon('M2 4.2l1.2 1.2 2-2.2', 'M2 10.7l1.2 1.2 2-2.2', 'M8 4.3h6', 'M8 11h6');
export const TerminalIcon = icon(box(1.8, 2.8, 12.4, 10.4), 'M4.5 6l2.2 2-2.2 2', 'M8.5 10.3h3');
export const ToolIcon = icon(
  'M9.7 3.2a3.3 3.3 0 0 1 3.7-.7l-2 2 .1 1.6 1.5 0 1.9-1.9a3.3 3.3 0 0 1-4.5 4.2l-4.8 4.8a1.5 1.5 0 0 1-2.2-2.2l4.8-4.8a3.3 3.3 0 0 1 1.5-3z',
);
export const TrashIcon = icon(
  'M2.8 4.3h10.4',
  'M6 4.3V2.8h4v1.5',
  'M4.2 4.3l.6 8.2a1 1 0 0 0 1 .9h4.4a1 1 0 0 0 1-.9l.6-8.2',
  'M6.8 7v3.7',
  'M9.2 7v3.7',
);
export const UserIcon = icon(circle(8, 5.3, 2.8), 'M2.8 13.7c.6-2.6 2.6-4 5.2-4s4.6 1.4 5.2 4');
