import type { ApplicationRuntimeId } from '../../../../shared/applicationRuntime.ts';
import type { Language } from '../../../../shared/values.ts';

/** What each integration reads, sends, changes and leaves alone. */
export const panelNotices = {
  vscode: {
    zh: {
      intro: '软件、扩展、运行实例和事件分别取证：扩展装好了，不等于事件已经送达。',
      privacy: '只传元数据：不含源码、文件名、工作区名、任务名、命令、进程号，也不含终端和调试控制台的内容。',
      boundary:
        '任务的成功、失败和取消由退出码区分。编辑器的调试接口只报告开始和终止，不给结果，所以调试结束从不当作成功。在这条隐私边界内，没有合适的“等待输入”事件。',
      uninstallDetail: '卸载只移除 VS Code 里的扩展；VS Code 的设置、工作区和 Vantrel Pal 的其他数据都会保留。',
    },
    en: {
      intro:
        'Software, extension, running instance and events each show their own evidence: an installed extension does not yet mean that events arrive.',
      privacy:
        'Metadata only: no source, file, workspace or task names, commands, process ids, terminal or debug console content.',
      boundary:
        'Exit codes tell success, failure and cancellation of a task apart. The debug interface of the editor reports only start and termination, without a result, so a finished debug session never counts as a success. No event for waiting on input fits within this privacy boundary.',
      uninstallDetail:
        'Uninstalling removes only the VS Code extension. VS Code settings, workspaces and the other data of Vantrel Pal remain.',
    },
  },
  jetbrains: {
    zh: {
      intro:
        '软件、插件、运行实例和事件分别取证：插件装好了，不等于事件已经送达。本地插件有变化时，重启 IDE 后才会载入。目前只在 macOS 上查找 IDE。',
      privacy: '只传元数据：不含源码、项目路径、运行配置名、命令、进程号、控制台、测试名、堆栈和构建消息。',
      boundary:
        '公开的监听接口给出运行、测试、调试和构建的开始与结果。等待输入没有稳定的元数据事件，所以也不会读取控制台文字去猜测。',
      compatibility: '支持 IntelliJ Platform 243（2024.3，Java 21）及更新版本。',
      uninstallDetail: '卸载只移除 Vantrel Pal 的 JetBrains 插件；IDE 设置、项目和 Vantrel Pal 的其他数据都会保留。',
    },
    en: {
      intro:
        'Software, plugin, running instance and events each show their own evidence: an installed plugin does not yet mean that events arrive. A changed one loads after the IDE restarts. IDEs are looked for on macOS only.',
      privacy:
        'Metadata only: no source, project paths, run configuration names, commands, process ids, console, test names, stack traces or build messages.',
      boundary:
        'Public listeners give the start and the result of run, test, debug and build. Waiting for input has no stable metadata event, so console text is never read to infer it.',
      compatibility: 'IntelliJ Platform 243 (2024.3, Java 21) and later are supported.',
      uninstallDetail:
        'Uninstalling removes only the JetBrains plugin of Vantrel Pal. IDE settings, projects and the other data of Vantrel Pal remain.',
    },
  },
  terminal: {
    zh: {
      intro: '软件、Hook 文件、运行实例和事件分别取证：Hook 装好了，不等于事件已经送达。',
      privacy: '只传元数据：不含命令文本、参数、输出、提示符内容、目录、用户名、主机名、环境变量、进程号和终端缓冲区。',
      boundary:
        'zsh 和 fish 的公开钩子会收到命令文本，但 Hook 从不引用它；在 bash 里，Hook 只借助提示符得知命令何时开始、何时结束。它只发送提示符就绪、命令开始、退出分类和不透明标识。退出码 0 为成功，128 到 159 为被信号取消，其他非零为失败。',
      bashBoundary:
        'bash 4.4 及以上版本里，Hook 不使用 trap，可与你自己的 DEBUG trap 和终端工具并存；只有设了 CHLD trap 的 shell，它不去打扰。更早的版本（例如 macOS 自带的 bash 3.2）只能靠 DEBUG trap 得知命令开始；如果那里已有别的 trap，Hook 就不动它，也不报告命令。',
      unsupported:
        '你的 shell 启动文件（或它所在的文件夹）是符号链接，Vantrel Pal 不会透过链接改动文件。请把链接换成一个普通文件，在里面读取原来的配置，例如写上“source ~/dotfiles/zshrc”；然后刷新状态，再安装。',
      uninstallDetail: '卸载只移除那一段受管区块、Hook 和安装标识；其他 shell 配置、命令历史和终端设置都会保留。',
    },
    en: {
      intro:
        'Software, Hook files, running instance and events each show their own evidence: an installed Hook does not yet mean that events arrive.',
      privacy:
        'Metadata only: no command text, arguments, output, prompt content, directory, user or host name, environment, process id or terminal buffer.',
      boundary:
        'The public hooks of zsh and fish receive the command text, but the Hook never refers to it. In bash it learns from the prompts alone when a command begins and ends. It sends only prompt, start, exit classification and opaque identifiers. Exit status 0 is success, 128 to 159 is cancellation by a signal, and any other is failure.',
      bashBoundary:
        'In bash 4.4 and newer the Hook needs no trap and works beside your own DEBUG trap and terminal tools. Only a shell with a trap for CHLD is left alone. Older versions, such as the 3.2 that comes with macOS, tell only a DEBUG trap when a command begins. If there already is one, the Hook leaves it alone and reports no commands.',
      unsupported:
        'The start-up file of your shell, or its folder, is a symbolic link, and Vantrel Pal changes nothing through a link. Put a plain file in its place that reads the linked one, for example with “source ~/dotfiles/zshrc”. Then refresh the status and install.',
      uninstallDetail:
        'Uninstalling removes only the exact managed block, the Hook and the installation id. Other shell configuration, command history and terminal settings remain.',
    },
  },
  browser: {
    zh: {
      intro: '软件、本机桥、运行中的扩展和事件分别取证：文件备好了，不等于事件已经送达。目前只在 macOS 上查找浏览器。',
      privacy:
        '下载只发送开始、成功、失败或用户取消，不含来源、文件名、保存路径、类型、大小和历史；允许的网站只发送匿名的开始和结束，不含域名、网址、标题、内容和标签页数据。',
      boundary:
        '每个允许的网站都由你在扩展选项里亲自点击授权，最多八个，须是确切的 HTTPS 或本机来源。扩展不申请 tabs、history、webNavigation 或全部网站权限，也不搜索已有的下载。',
      distribution:
        '这是可信的本地测试包：点击“打开扩展页和目录”后，请在浏览器的开发者模式中加载这个已解压的扩展。公开直接安装需要通过浏览器的扩展商店或企业策略。',
      uninstallDetail:
        '卸载只移除 Vantrel Pal 保存的扩展文件副本、本机桥清单和安装标识；浏览器个人资料、下载记录和网站数据都会保留。你手动加载的扩展条目及其允许列表，请在浏览器里自行移除。',
    },
    en: {
      intro:
        'Software, local bridge, running extension and events each show their own evidence: prepared files do not yet mean that events arrive. Browsers are looked for on macOS only.',
      privacy:
        'Downloads send only start, success, failure or cancellation by the user, never source, file name, save path, type, size or history. Allowed sites send only an anonymous start and end, never domain, URL, title, content or tab data.',
      boundary:
        'You grant each site with a click in the options of the extension: at most eight exact HTTPS or local origins. The extension asks for no tabs, history, webNavigation or all-sites permission and does not search existing downloads.',
      distribution:
        'This is a trusted local test package: after “Open extension page and folder”, load it unpacked in the developer mode of the browser. Direct public installation would need the extension stores of the browsers or an enterprise policy.',
      uninstallDetail:
        'Uninstalling removes only the copy of the extension files that Vantrel Pal keeps, the native host manifests and the installation id. Browser profile, download records and site data remain. An extension entry that you loaded by hand, with its allow-list, is yours to remove in the browser.',
    },
  },
  obsidian: {
    zh: {
      intro:
        '软件、插件文件、运行中的插件和事件分别取证：文件装好了，不等于事件已经送达。目前只在 macOS 上查找 Obsidian。',
      privacy:
        '只发送笔记已新建、修改已完成、笔记已打开，以及插件的连接、心跳和断开；不含笔记内容、文件名、vault 名称或路径、标签、属性、链接、编辑器内容和光标。',
      selection:
        '安装只涉及你选择的那一个 vault。它的路径只私密保存在本机，用于更新和准确卸载，不会进入事件、日志或插件中心；其他 vault 不会被扫描。',
      enable:
        '安装后，请在 Obsidian 的第三方插件中查看并启用 “Vantrel Pal Linking”。Vantrel Pal 从不更改受限模式，也不更改 community-plugins.json。',
      distribution: '这是随 Vantrel Pal 附带的本地测试包；公开的一键安装需要另行提交到 Obsidian 社区目录。',
      uninstallDetail:
        '卸载只移除所选 vault 中属于 Vantrel Pal 的插件文件夹、私密的选择记录和安装标识；笔记、vault 设置和社区插件列表都会保留。插件正在运行时，请先在 Obsidian 中停用它。',
    },
    en: {
      intro:
        'Software, plugin files, running plugin and events each show their own evidence: installed files do not yet mean that events arrive. Obsidian is looked for on macOS only.',
      privacy:
        'Only note created, modification completed and note opened, and connect, heartbeat and disconnect of the plugin. No note content, file name, vault name or path, tags, properties, links, editor content or cursor.',
      selection:
        'Installation touches only the one vault that you select. Its path is stored privately on this device, for updates and an exact uninstall, and never enters events, logs or the plugin center. No other vault is scanned.',
      enable:
        'After installation, review and enable the plugin “Vantrel Pal Linking” under the community plugins of Obsidian. Vantrel Pal never changes Restricted mode or community-plugins.json.',
      distribution:
        'This is a local test package shipped with Vantrel Pal. Public one-click installation would need a separate submission to the community directory of Obsidian.',
      uninstallDetail:
        'Uninstalling removes only the plugin folder of Vantrel Pal in the selected vault, the private selection record and the installation id. Notes, vault settings and the community plugin list remain. Disable a running plugin in Obsidian first.',
    },
  },
  blender: {
    zh: {
      intro:
        '软件、扩展文件、运行实例和事件分别取证：文件装好了，不证明正在运行的 Blender 已经载入，也不等于事件已经送达。目前只在 macOS 上查找 Blender。',
      privacy:
        '只发送渲染的开始、完成和取消，保存和载入的开始、成功和失败，以及扩展的连接、心跳和断开；不含 .blend 路径、文件名、场景、物体、材质、节点、脚本、渲染输出和资产内容。',
      capability:
        'Blender 的官方回调能区分渲染完成和用户取消；没有稳定通用的渲染失败回调，所以也不会读取报错或控制台输出去猜测。',
      installDetail:
        '安装通过 Blender 的官方扩展命令，把审核过的 ZIP 放进 Vantrel Pal 专用的本地仓库并启用。安装前请先关闭 Blender；仍在运行的 Blender 重启后才会载入新版本。',
      distribution: '这是随 Vantrel Pal 附带、经过审核的本地扩展；公开的一键安装需要另行提交到 Blender 扩展平台。',
      uninstallDetail:
        '卸载只停用并移除扩展 “Vantrel Pal Linking” 及其专用仓库记录；.blend 文件、Blender 偏好设置、其他扩展和渲染输出都会保留。',
    },
    en: {
      intro:
        'Software, extension files, running instance and events each show their own evidence: installed files do not prove that the running Blender has loaded them, nor that events arrive. Blender is looked for on macOS only.',
      privacy:
        'Only render start, completion and cancellation, start, success and failure of saving and loading, and connect, heartbeat and disconnect of the extension. No .blend path, file name, scene, object, material, node, script, render output or asset content.',
      capability:
        'The official callbacks of Blender tell a completed render from one that the user cancelled. There is no stable generic callback for a failed render, so errors and console output are never read to infer one.',
      installDetail:
        'Installation uses the official extension command of Blender to place the reviewed ZIP in a local repository dedicated to Vantrel Pal and to enable it. Close Blender first: one that is running has to be restarted to load a new version.',
      distribution:
        'This is a reviewed local extension shipped with Vantrel Pal. Public one-click installation would need a separate submission to the extensions platform of Blender.',
      uninstallDetail:
        'Uninstalling disables and removes only the extension “Vantrel Pal Linking” and its dedicated repository record. .blend files, Blender preferences, other extensions and render output remain.',
    },
  },
  wps: {
    zh: {
      intro:
        '软件、加载项文件、运行实例和事件分别取证：加载项装好了，不等于事件已经送达。安装后须完全退出 WPS 再重新启动。目前只在 macOS 上查找 WPS Office。',
      privacy:
        '文字和表格发送新建、打开和保存，演示发送新建和打开；各组件另外只发送经宿主确认的关闭、窗口激活与失活，以及加载项的连接、心跳和断开。不含内容、文件名或路径、选区、批注、修订、单元格、幻灯片、账号和云文档数据。',
      capability:
        '文字和表格的官方保存后事件能区分成功和失败。在验收过的 macOS 宿主上，演示的三个公开保存事件都不能可靠触发，所以不产生演示的保存事件；表格没有稳定的关闭后通知，所以不产生它的关闭事件。',
      installDetail:
        '安装把审核过的文字、表格和演示本地加载项写入各自的 jsaddons 文件夹，并只把 Vantrel Pal 自己的条目合并进 publish.xml；WPS 应用本身、文档和账号设置都不会改动。',
      distribution:
        '只支持 macOS 上本地安装的 WPS 12.1 或更新版本。WPS 加载项没有细分的权限清单，所以由固定的源码清单、逐字节自检和“不联网、不读内容”的约定来保证边界。',
      uninstallDetail:
        '卸载只移除 Vantrel Pal 的三个加载项文件夹、publish.xml 中的三个条目和桥接状态；文档、模板、偏好设置、账号、云文件和其他加载项都会保留。',
    },
    en: {
      intro:
        'Software, add-in files, running instance and events each show their own evidence: installed add-ins do not yet mean that events arrive. Quit WPS fully and start it again after installation. WPS Office is looked for on macOS only.',
      privacy:
        'Writer and Spreadsheets send create, open and save; Presentation sends create and open. Each of them sends besides only close, window activation and deactivation as the host confirms them, and connect, heartbeat and disconnect of the add-in. No content, file name or path, selection, comment, revision, cell, slide, account or cloud document data.',
      capability:
        'The official after-save events of Writer and Spreadsheets tell success from failure. None of the three public save events of Presentation fired reliably on the accepted macOS host, so there is no Presentation save event. Spreadsheets has no stable notification after closing, so there is no close event for it.',
      installDetail:
        'Installation writes the reviewed local add-ins of Writer, Spreadsheets and Presentation into their jsaddons folders and merges only the entries of Vantrel Pal into publish.xml. The WPS application itself, documents and account settings are untouched.',
      distribution:
        'Only a local WPS 12.1 or later on macOS is supported. WPS add-ins have no fine-grained permission manifest, so a fixed source inventory, a byte-level self-test and a contract of no network and no content enforce the boundary.',
      uninstallDetail:
        'Uninstalling removes only the three add-in folders of Vantrel Pal, its three entries in publish.xml and the bridge state. Documents, templates, preferences, account, cloud files and other add-ins remain.',
    },
  },
} satisfies Record<ApplicationRuntimeId, Record<Language, Record<string, string>>>;
