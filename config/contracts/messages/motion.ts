import type { MessageTable } from './message-table.ts';

/** Motion projects that can't be read, built or made into films. */
export const MOTION_MESSAGES: MessageTable = {
  motion_archive_size: [
    '请选择有效的 .vmg 工程包，文件应在 32 MB 以内。',
    'Choose a motion package (.vmg) of at most 32 MB.',
  ],
  motion_archive_paths: [
    '动效工程包含无效或重复的文件路径。',
    'The motion package holds files with names that aren’t allowed, or two of one name.',
  ],
  motion_archive_large: [
    '动效工程解包后的内容过大。',
    'The motion package is too large once it is unpacked.',
  ],
  motion_archive_full: ['动效工程超过 32 MB。', 'The motion project takes more than 32 MB.'],
  motion_manifest_missing: ['动效工程缺少 manifest.json。', 'The motion package has no manifest.json.'],
  motion_manifest_unsupported: [
    '动效工程清单格式不受支持。',
    'The list of files in the motion package is of an unknown form.',
  ],
  motion_manifest_differs: [
    '动效工程清单与文件内容不一致。',
    'The files of the motion package aren’t those that it lists. It may be damaged.',
  ],
  motion_lockfile_missing: [
    '工程缺少清单声明的锁文件。',
    'The motion project lacks the lock file that it names.',
  ],
  motion_not_in_archive: [
    '这个归档里没有“{name}”。请选择更早的归档。',
    'This archive doesn’t hold “{name}”. Choose an earlier one.',
  ],
  motion_config_missing: ['动效工程缺少 zv.json。', 'The motion project has no zv.json.'],
  motion_config_unsupported: [
    '动效工程的 zv.json 版本、运行版本或工程类型不受支持。',
    'This version can’t run the motion project: its zv.json asks for another one.',
  ],
  motion_config_unreadable: ['zv.json 不是完整的 JSON：{text}', 'zv.json isn’t whole: {text}'],
  motion_entry_invalid: [
    '动效工程的入口文件不存在或格式无效。',
    'The script with which the motion project begins is missing.',
  ],
  motion_preview_range: [
    '动效工程的 {field} 超出可预览范围。',
    'The motion project can’t be shown with this {field}.',
  ],
  motion_text_unreadable: [
    '该工程成员不能作为文本打开。',
    'This file of the project can’t be opened as a text.',
  ],
  motion_text_unwritable: [
    '该工程成员不能作为文本保存。',
    'This file of the project can’t be saved as a text.',
  ],
  motion_asset_differs: [
    '请选择与原素材扩展名相同的文件，大小须在 32 MB 以内。',
    'Choose a file of the same kind (by the end of its name), of at most 32 MB.',
  ],
  motion_without_controls: ['此动效工程没有 Pro 控件。', 'This motion project has no controls.'],
  motion_document_invalid: [
    'Pro 工程的 document.json 无效或版本不兼容。',
    'The document.json of this Pro project is damaged, or of another version.',
  ],
  motion_control_state_invalid: [
    '动效控件状态无效。',
    'The stored controls of this motion project are damaged.',
  ],
  motion_control_value_invalid: [
    '动效控件字段值无效。',
    'A stored control of this motion project is damaged.',
  ],
  motion_control_state_repeated: [
    '动效控件状态包含重复字段。',
    'A control of this motion project is stored twice.',
  ],
  motion_control_keys_invalid: ['动效控件关键帧状态无效。', 'The keyframes of a stored control are damaged.'],
  motion_control_state_large: ['动效控件状态超过 1 MB。', 'The stored controls take more than 1 MB.'],
  motion_control_time_invalid: ['动效控件时间无效。', 'The time of this control is not valid.'],
  motion_control_request_invalid: ['动效控件请求无效。', 'This control can’t be used that way.'],
  motion_control_layout_invalid: [
    '动效控件返回了无效的布局。',
    'The motion project answered with controls that can’t be shown.',
  ],
  motion_geometry: [
    '脚本视频导出支持 64×64 至 1920×1080 的偶数画幅、1–60 fps、0.1–60 秒。',
    'Videos are made from 64×64 to 1920×1080 with even sides, 1 to 60 frames a second, and 0.1 to 60 seconds.',
  ],
  motion_reference_invalid: [
    '动画只能读取工程内的模块和素材。',
    'A motion script may only use the files of its own project.',
  ],
  motion_reference_outside: [
    '模块或素材路径超出工程。',
    'A motion script asks for a file outside its project.',
  ],
  motion_member_missing: ['工程缺少模块或素材 {reference}', 'The motion project has no file {reference}'],
  motion_import_dynamic: [
    '脚本模块需要静态导入路径 {path}',
    '{path} has to name what it imports as a plain text',
  ],
  motion_import_bare: [
    '脚本模块需要工程内的相对导入 {path} → {specifier}',
    '{path} may only import files of its own project, not {specifier}',
  ],
  motion_import_modifier: [
    '模块导入只支持 ?url 和 ?raw {specifier}',
    'Only ?url and ?raw may follow an import: {specifier}',
  ],
  motion_entry_no_script: [
    'Fabrio动效入口需要脚本模块 {path}',
    'A motion project begins with a script, not with {path}',
  ],
  motion_audio_list: ['音轨配置需要数组。', 'The sounds of a motion project are a list.'],
  motion_audio_range: [
    '音轨 {field} 超出范围。',
    'A sound of the motion project has a {field} that isn’t possible.',
  ],
  motion_audio_loop: ['循环音轨需要明确时长。', 'A sound that repeats needs a length.'],
  motion_audio_stream: ['音轨流索引需要整数。', 'The stream of a sound is a whole number.'],
  motion_render_source: ['动效导出缺少可编辑工程来源。', 'This export names no motion project.'],
  motion_render_archive: ['动效工程包无效。', 'This is no motion package.'],
  motion_render_script: ['脚本入口为空或超过 1 MB。', 'The script is empty, or takes more than 1 MB.'],
  motion_render_busy: [
    '该窗口已有动效脚本在导出。',
    'This window is making a video from a motion script already.',
  ],
  motion_node_missing: ['动效节点已不存在。', 'The drawing of this motion project is gone.'],
  motion_node_changed: [
    '动效节点已变化。',
    'The drawing of this motion project is gone or has another project.',
  ],
  motion_asset_unusable: [
    '当前节点的动效工程文件不可用。',
    'The motion project of this drawing can’t be read.',
  ],
  motion_file_gone: [
    '它的文件已不在项目中。可以新建脚本，打开另一个工程，或从项目归档中取回。',
    'Its file is gone from the project. Begin a new script, open another one, or take it from an archive of the project.',
  ],
  motion_settings_missing: ['工程缺少动效配置。', 'The motion project has no settings.'],
  motion_settings_invalid: ['无效的动效工程配置。', 'The settings of the motion project aren’t valid.'],
  motion_sdk_missing: [
    'Fabrio动效运行时暂未实现该 Pro 接口 {specifier}',
    'Fabrio doesn’t have {specifier}, which this motion project asks for',
  ],
  motion_package_specifier: [
    '动效依赖需要有效的 npm 包名。',
    'A motion project imports packages by their npm names.',
  ],
  motion_package_path: ['动效依赖路径无效 {specifier}', 'No package can be imported as {specifier}'],
  motion_package_name: ['无效的动效依赖 {specifier}', '{specifier} is not the name of a package'],
  motion_package_lock_name: [
    '锁文件中的 npm 包名无效 {name}',
    'The lock file names a package that can’t exist: {name}',
  ],
  motion_package_unpinned: [
    '动效依赖缺少注册表版本或内容校验 {name}@{version}',
    'The lock file lacks the version or the digest of {name}@{version}',
  ],
  motion_package_address: [
    '动效依赖包地址与锁定的 npm 包不一致 {name}',
    'The lock file takes {name} from another place than the registry',
  ],
  motion_package_pnpm_version: [
    '该 pnpm 锁文件需要使用 v9 格式。',
    'The lock file of pnpm has to be of version 9.',
  ],
  motion_package_npm_version: [
    '该 npm 锁文件需要使用 v2 或 v3 格式。',
    'The lock file of npm has to be of version 2 or 3.',
  ],
  motion_package_unlocked: ['工程锁文件缺少依赖 {name}', 'The lock file of the project lacks {name}'],
  motion_package_version_missing: ['锁文件缺少依赖版本 {id}', 'The lock file lacks {id}'],
  motion_package_pnpm_differs: [
    '依赖声明与 pnpm 锁文件不一致 {name}',
    'package.json and the lock file of pnpm differ about {name}',
  ],
  motion_package_npm_differs: [
    '依赖声明与 npm 锁文件不一致 {name}',
    'package.json and the lock file of npm differ about {name}',
  ],
  motion_package_json_missing: ['动效工程缺少 package.json。', 'The motion project has no package.json.'],
  motion_package_undeclared: [
    '请在工程 package.json 中声明依赖 {name}',
    'The package.json of the project has to name {name}',
  ],
  motion_package_lock_missing: [
    '动效工程需要 npm 或 pnpm 锁文件来还原依赖版本。',
    'The motion project needs a lock file of npm or pnpm, which tells the versions of its packages.',
  ],
  motion_packages_large: [
    '动效工程的依赖包解压后超过 1 GB。',
    'The packages of the motion project take more than 1 GB once they are unpacked',
  ],
  motion_package_many: ['动效工程依赖图超过 200 个包。', 'The motion project needs more than 200 packages.'],
  motion_package_identity: [
    '动效依赖包标识不匹配 {name}',
    'The package that came as {name} is another one, or of another version',
  ],
  motion_package_module_missing: [
    '动效 npm 编译缺少模块 {path}',
    'A part of the packages of this project is missing: {path}',
  ],
  motion_package_outside: [
    '动效依赖不能读取工程依赖目录之外的文件。',
    'A package of the motion project asks for files that aren’t its own.',
  ],
  motion_package_unread: [
    '无法读取锁定的 npm 依赖 {name} · HTTP {status}',
    'The package {name} could not be fetched: the registry answered {status}',
  ],
  motion_package_unreachable: [
    '无法读取锁定的 npm 依赖 {name} · {reason}',
    'The package {name} could not be fetched: {reason}',
  ],
  motion_package_large: ['动效依赖包大于 32 MB {name}', 'The package {name} takes more than 32 MB'],
  motion_package_differs: [
    '动效依赖内容与锁文件不一致 {name}',
    'The content of the package {name} is not what the lock file names',
  ],
  motion_package_unbundled: [
    '动效依赖无法编译 {text}',
    'The packages of this project don’t fit together: {text}',
  ],
  motion_script_unreadable: ['{path} 第 {line} 行：{text}', '{path}, line {line}: {text}'],
  motion_package_files: [
    '动效 npm 压缩包包含无效的文件 {path}',
    'An archive of a package holds a file that isn’t allowed: {path}',
  ],
  motion_cancelled: ['动效处理已取消或超时。', 'The motion project was stopped, or took too long.'],
  motion_load_late: ['动画脚本载入超时。', 'The motion script didn’t load in time.'],
  motion_call_late: ['动画脚本渲染超时。', 'The motion script took too long for a picture.'],
  motion_script_said: ['{text}', '{text}'],
  motion_script_failed: ['动画脚本执行失败。', 'The motion script failed.'],
  motion_script_left: ['动画脚本尝试离开页面。', 'The motion script tried to leave its page.'],
  motion_export_broken: ['动画脚本导出中断。', 'The video of the motion script was broken off.'],
  motion_encoding_late: ['视频编码超时。', 'Writing the video took too long.'],
  motion_encoding_end_late: ['结束视频编码超时。', 'Finishing the video took too long.'],
  motion_encoding_failed: [
    '动效脚本的视频编码未完成。',
    'The video of the motion script could not be written.',
  ],
  motion_preview_large: [
    '预览文件超过 48 MB，可使用导出脚本视频。',
    'The preview takes more than 48 MB. Make the video instead.',
  ],
  motion_import_failed: ['脚本视频未能写入项目。', 'The video could not be stored in the project.'],
  motion_save_unavailable: ['当前宿主无法保存动效工程文件。', 'Motion projects can’t be saved here.'],
  motion_save_changed: [
    '当前动效节点已变化或画布已锁定。',
    'The drawing has changed meanwhile, or the canvas is locked.',
  ],
  motion_save_failed: [
    '动效工程未写入项目，请重新保存。',
    'The motion project was not stored. Save it again.',
  ],
  motion_bind_failed: [
    '工程文件已入库，当前动效节点关联失败。',
    'The motion project is among the assets, but the drawing doesn’t name it. Save it again.',
  ],
  motion_nothing_to_render: ['当前节点没有可渲染的动效脚本。', 'This drawing has no motion project.'],
  motion_render_unavailable: [
    '当前环境无法渲染动效脚本。',
    'Videos of motion scripts are made by the desktop application.',
  ],
  motion_preview_desktop: [
    '此动效工程的预览使用 Fabrio桌面运行时。',
    'This motion project can only be shown by the desktop application.',
  ],
  motion_migration_desktop: [
    '请在Fabrio桌面版保存这份旧版 Pro 控件文档。',
    'This older motion project has to be saved in the desktop application.',
  ],
  motion_migration_failed: [
    '旧版 Pro 控件编辑值未能写入工程。',
    'What was set with the controls of this older project could not be taken over.',
  ],
  motion_controls_missing: ['未收到 Pro 控件状态。', 'The controls have not arrived.'],
  motion_preview_missing: ['未收到预览视频。', 'The preview has not arrived.'],
  motion_preview_late: ['脚本预览未在期限内完成。', 'The preview of the script wasn’t ready in time.'],
  motion_beyond_layers: [
    '此 Pro 工程含有暂不能转为图层的内容 {detail}。可以在脚本面板预览和导出。',
    'Something of this motion project can’t become a layer: {detail}. It can still be previewed and filmed.',
  ],
  motion_part_circular_name: ['循环组件 {name}', '{name}, which leads back to itself'],
  motion_part_circular_layer: ['循环图层', 'a component that holds itself'],
  motion_part_dynamic_object: ['动态对象', 'an object that is put together at run time'],
  motion_part_own_parameters: ['自定义参数展开', 'parameters that are spread from elsewhere'],
  motion_part_parameter: ['参数 {name}', 'the parameter {name}'],
  motion_part_component_list: ['带自定义条目的组件列表 {name}', 'the list of components {name}'],
  motion_part_control_keyframes: [
    '控件为参数 {name} 添加的关键帧',
    'keyframes that a control has given to the parameter {name}',
  ],
  motion_part_keyframes: ['参数 {name} 的关键帧', 'keyframes of the parameter {name}'],
  motion_part_timing: ['实例的时间或可见性', 'a component that is only seen at times'],
  motion_part_instance: ['不匹配的组件实例', 'a stored component that the scripts don’t have'],
  motion_part_view: ['组件视图', 'a component without a plain view'],
  motion_part_logic: ['组件执行逻辑 {name}', 'what a component does before it draws ({name})'],
  motion_part_variable: ['组件变量', 'a variable of a component'],
  motion_part_unbound: ['未绑定的组件实例', 'a component that no parameter holds'],
  motion_part_component: ['组件 {name}', 'the component {name}'],
  motion_part_element: ['元素 {name}', 'the element {name}'],
  motion_part_children: ['动态子图层', 'parts that are made at run time'],
  motion_part_mixed: ['混合文本容器', 'a text with more parts beside it'],
  motion_part_nothing: ['未识别到可编辑图层', 'nothing in it is a layer'],
};
