/**
 * Holds the built-in layouts as plain data that `matchProjectStructureGuides` searches. A guide is
 * picked when the lower-cased goal contains one of its keywords, even inside a longer word, and
 * only the first three hits are kept. Order therefore matters: for "vue react html golang" the Go
 * entry, the fourth hit, is cut, and a new entry placed early can push out a later one. The first
 * keyword is also the key by which a stored guide replaces a built-in one, so changing it breaks
 * that link. The tests read the label in the leading full-width brackets of each matched guide.
 */
export interface ProjectStructureGuide {
  /** Lower case; the first one identifies the entry. */
  keywords: string[]
  /** One paragraph for the model. */
  guide: string
}

/** How projects of each kind are usually laid out. Earlier entries are found first. */
export const projectStructures: ProjectStructureGuide[] = [
  {
    keywords: ['vue', 'vite', 'uni-app', 'element-plus'],
    guide:
      '（Vue/Vite 项目）标准结构：根目录放 index.html、package.json、vite.config.*；src/ 按职责拆分为 components/、views/ 或 pages/、router/、stores/、api/、utils/、styles/、assets/；入口是 src/main.js 或 .ts 与 src/App.vue。',
  },
  {
    keywords: ['react', 'next', 'next.js', 'tailwind', 'vite + react', 'react+vite'],
    guide:
      '（React 项目）标准结构：根目录放 index.html、package.json、vite.config.*（Vite），或使用 pages/ 与 app/（Next.js）；src/ 拆分为 components/、pages/ 或 app/、hooks/、api/、utils/、styles/、assets/；入口是 src/main.jsx 或 .tsx 与 src/App.jsx 或 .tsx。',
  },
  {
    keywords: ['svelte', 'angular'],
    guide:
      '（Svelte/Angular 项目）标准结构：沿用官方脚手架。Svelte 配 Vite 使用 src/lib/、src/routes/（SvelteKit）或 src/components/；Angular 使用 src/app/，其中有 components/、services/、directives/、pipes/、guards/，模块与路由分层。',
  },
  {
    keywords: ['html', 'css', 'javascript', '纯前端', '静态', '落地页', 'landing', '官网', '静态页面'],
    guide:
      '（静态站点）标准结构：根目录放 index.html，另有 css/、js/、images/ 或 assets/；多页站点按页面拆分（about.html、products/）；样式和脚本不要堆在一个文件里。',
  },
  {
    keywords: ['golang', 'go 后端', 'go 项目', 'go 语言', 'go 服务', 'go 写', 'gin', 'echo 框架', 'echo框架'],
    guide:
      '（Go 项目）标准结构：根目录放 go.mod；cmd/ 中每个应用一个 main.go；internal/ 分为 api/、service/、model/、repository/，或 handler/、router/、store/；测试与代码放在一起。',
  },
  {
    keywords: ['rust', 'cargo'],
    guide:
      '（Rust 项目）标准结构：src/main.rs 或 src/lib.rs，多个可执行程序放 src/bin/；模块用 src/<模块>/ 目录加 mod.rs；测试放 tests/ 或模块内的测试段。',
  },
  {
    keywords: [
      'spring',
      'springboot',
      'spring boot',
      'maven',
      'gradle',
      'jdk',
      'java 项目',
      'java 后端',
      'java 服务',
      'java 语言',
      'java 写',
    ],
    guide:
      '（Java 项目）标准结构：Maven 或 Gradle 布局，src/main/java（包名为倒序域名的目录）、src/main/resources/、src/test/java；分层为 controller/、service/、mapper/ 或 repository/、entity/、config/、dto/。',
  },
  {
    keywords: ['php', 'laravel', 'thinkphp'],
    guide:
      '（PHP 项目）标准结构：Laravel 使用 app/（Controllers、Models、Services）、routes/（web.php、api.php）、resources/views/、database/migrations/；ThinkPHP 使用 app/controller/、app/model/、app/service/，以及放 index.php 的 public/。',
  },
  {
    keywords: ['wordpress', 'wp 主题', 'wp 插件'],
    guide:
      '（WordPress 项目）标准结构：主题放 wp-content/themes/（style.css、functions.php、header.php、footer.php、template-parts/、inc/、assets/）；插件放 wp-content/plugins/（主文件、includes/、admin/、public/、assets/）；遵守该平台的编码规范。',
  },
  {
    keywords: ['qt', 'qt creator', 'c++ qt', 'qt 项目'],
    guide:
      '（Qt/C++ GUI 项目）标准结构：CMakeLists.txt 查找 Qt6；src/（main.cpp 与各模块目录）、include/、resources/（qrc 与 .ui 界面）；界面类按视图、模型、控制器划分，或把 QML 放在 qml/，素材放在 assets/。',
  },
  {
    keywords: ['c++', 'c/c++', 'cmake', 'c 语言', 'c 项目', 'c 程序', 'clang', 'gcc'],
    guide:
      '（C/C++ 项目）标准结构：根目录放 CMakeLists.txt，另有 include/、src/（src/<模块>/）、tests/；纯 C 项目相同；头文件与实现分开，每个模块一个目录。',
  },
  {
    keywords: ['ruby', 'rails', 'ruby on rails', 'ror'],
    guide:
      '（Ruby/Rails 项目）标准结构：Rails 使用 app/（controllers、models、views、services、helpers、jobs）、config/、db/migrate/、lib/、test/ 或 spec/；纯 Ruby 使用 lib/ 与 spec/ 或 test/，脚本放 bin/。',
  },
  {
    keywords: ['.net', 'c#', 'csharp', 'dotnet', 'asp.net', 'aspnet', 'blazor'],
    guide:
      '（.NET/C# 项目）标准结构：一个解决方案，src/ 下每个项目有自己的项目文件，分层为 Web/API、Application/Core、Infrastructure；测试放 tests/ 或 *.Tests/；每个项目一份 appsettings.json。',
  },
  {
    keywords: ['dart', 'pubspec'],
    guide:
      '（Dart 项目）标准结构：pubspec.yaml、bin/、lib/（按功能分模块）、test/；Flutter 应用按移动端条目组织（lib/ 下有 widgets/、pages/、services/、models/）。',
  },
  {
    keywords: ['kotlin', 'android', '安卓', 'compose', 'jetpack'],
    guide:
      '（Kotlin/Android 项目）标准结构：Gradle 的 settings.gradle.kts 与 build.gradle.kts；app/src/main/java/（按功能，或按 ui/、data/、domain/、viewmodel/ 分层）、app/src/main/res/（layout/、values/、drawable/）、app/src/androidTest/ 与 app/src/test/；清单文件在 app/src/main/。',
  },
  {
    keywords: ['swift', 'ios', '苹果', 'xcode'],
    guide:
      '（Swift/iOS 项目）标准结构：每个 target 一个目录；源码按功能，或按 Views/、ViewModels/、Models/、Services/、Resources/ 分层；依赖用 Package.swift 或 Podfile；测试放应用的 Tests 与 UITests 目录。',
  },
  {
    keywords: ['docker', '部署', '部署环境', '容器化', 'compose'],
    guide:
      '（Docker/部署项目）标准结构：根目录放 Dockerfile（多阶段构建）、docker-compose.yml，或 k8s 的 manifests/（deployment、service、configmap）；配置与密钥放 .env 或 config/；另有 nginx/，以及 data/ 与 logs/ 数据卷。',
  },
  {
    keywords: ['ci/cd', 'github actions', 'gitlab ci', 'jenkins', '流水线', '持续集成', '持续部署'],
    guide:
      '（CI/CD 项目）标准结构：每条流水线一个工作流文件（ci、cd、release；用矩阵覆盖多个版本），或一份含 build、test、deploy 阶段的 .gitlab-ci.yml；公用脚本放 scripts/；密钥存为仓库密钥，绝不写明文。',
  },
  {
    keywords: [
      '浏览器扩展',
      'chrome 插件',
      'chrome 扩展',
      '浏览器插件',
      '插件',
      'web extension',
      'manifest v3',
      'mv3',
    ],
    guide:
      '（浏览器扩展项目）标准结构：根目录放 manifest.json（MV3：permissions、background、content_scripts、host_permissions）；另有 background/（service worker）、content/、popup/、options/、icons/、lib/；MV3 使用 action，不用 browser_action。',
  },
  {
    keywords: ['terraform', '基础设施', 'iaas', '云资源'],
    guide:
      '（Terraform/基础设施项目）标准结构：environments/（dev/、prod/，各有 terraform.tfvars）与 modules/（main.tf、variables.tf、outputs.tf）；根目录放 main.tf、backend.tf、provider.tf；.terraform/ 是生成的目录；状态存放在远程后端。',
  },
  {
    keywords: [
      '数据分析',
      '机器学习',
      '数据挖掘',
      'data science',
      'notebook',
      'jupyter',
      'pytorch',
      'tensorflow',
      '深度学习',
      'nlp',
      '大模型',
      '微调',
    ],
    guide:
      '（数据分析/ML 项目）标准结构：带编号的 notebooks/，src/ 或 scripts/（data/、features/、models/、utils/），data/（raw/、processed/、external/），models/，outputs/ 或 results/，tests/；依赖写在 requirements.txt、pyproject.toml 或 conda 环境文件。',
  },
  {
    keywords: ['unity', 'godot', '游戏', '游戏项目'],
    guide:
      '（游戏项目）标准结构：Unity 使用 Assets/（Scripts/、Scenes/、Prefabs/、Materials/、Textures/、Audio/、Resources/）与 ProjectSettings/；Godot 使用 scenes/、scripts/、assets/、addons/、autoload/。',
  },
  {
    keywords: ['monorepo', 'turbo', 'pnpm workspace', 'workspace', '全栈', '微前端'],
    guide:
      '（Monorepo/全栈项目）标准结构：声明工作区（pnpm-workspace.yaml，或 package.json 的 workspaces），下设 apps/（web/、admin/、api/）与 packages/（ui/、utils/、config/、types/）；每个包按自己的技术栈组织；公共的检查、编译与 CI 配置放根目录。',
  },
  {
    keywords: ['typescript', 'deno', 'bun', 'ts 项目', 'typescript 项目', '纯 ts'],
    guide:
      '（TypeScript/Deno/Bun 项目）标准结构：根目录放 tsconfig.json，配 package.json（Bun）或 deno.json（Deno）；src/（services/、controllers/、models/、utils/），tests/ 或与源码并列的测试文件，types/；入口 src/index.ts 或 main.ts；产物在 dist/，不纳入 git。',
  },
  {
    keywords: ['elixir', 'phoenix', 'ecto'],
    guide:
      '（Elixir/Phoenix 项目）标准结构：Mix 项目，lib/ 中一层是 Web 层（controllers/、live/、views/、router、endpoint），一层是核心上下文，另有 priv/、test/、assets/；迁移放 priv/repo/migrations/。',
  },
  {
    keywords: ['r 语言', 'rstudio', 'r 脚本', 'r 项目', '统计分析', '数据统计'],
    guide:
      '（R 语言项目）标准结构：做成包时使用 R/（每个函数一个文件）、man/、data/、tests/、vignettes/；否则使用 scripts/、R/、data/（raw/、processed/）、output/ 或 results/、renv.lock。',
  },
  {
    keywords: ['scala', 'akka', 'play framework', 'scala 项目'],
    guide:
      '（Scala 项目）标准结构：sbt 布局，src/main/scala/ 按层划分（controllers/、services/、models/、actors/，或 domain/、application/、infrastructure/），src/main/resources/（application.conf），src/test/scala/；Play 使用 app/、conf/、public/。',
  },
  {
    keywords: [
      '微服务',
      'kafka',
      'rabbitmq',
      '消息队列',
      'event-driven',
      '事件驱动',
      'grpc',
      'microservice',
      '微服务架构',
    ],
    guide:
      '（微服务/消息队列项目）标准结构：services/ 下每个服务一个目录；shared/ 或 libs/；每个服务有 docker-compose.yml 或 k8s 的 manifests/；gRPC 定义放 proto/；主题与消息的结构放 schemas/；网关与 CI 放根目录。',
  },
  {
    keywords: ['大数据', 'hadoop', 'spark', 'flink', 'hive', '数据仓库', '实时计算', '数据管道', 'etl'],
    guide:
      '（大数据项目）标准结构：jobs/（每个作业一个目录）、common/ 或 lib/（UDF、连接器）、按业务域划分的 sql/、config/、data/、scripts/（提交与调度）；pom.xml 或 build.sbt；产物在 target/ 或 out/，不纳入 git。',
  },
  {
    keywords: ['serverless', '云函数', 'lambda', 'edge function', 'edge functions', '无服务器', 'faas'],
    guide:
      '（Serverless/云函数项目）标准结构：functions/（每个函数一个目录，含处理函数与依赖）、shared/ 或 common/；按环境划分的基础设施定义（serverless.yml、template.yaml、terraform 或云厂商的配置）；事件与触发器写进 docs/；另有 .env.example 与 scripts/。',
  },
  {
    keywords: ['爬虫', '数据采集', 'scrapy', 'puppeteer', 'playwright', 'selenium', 'crawler', 'spider'],
    guide:
      '（爬虫/数据采集项目）标准结构：spiders/ 或 crawlers/（每个目标一个）、parsers/、storage/、middlewares/（代理、去重、限速）、config/、data/（不纳入 git）；调度与重试放 scheduler/；在 README 写明 robots 规则与访问频率限制。',
  },
  {
    keywords: ['npm 包', 'npm 库', '组件库', '开源库', '发布 npm', 'node 包', '库开发'],
    guide:
      '（npm 包/组件库项目）标准结构：package.json 按发布要求配置（name、version、exports、files），src/（components/、utils/、types/），dist/ 或 lib/（不纳入 git），tests/，examples/ 或 demo/，README 写明 API；版本与变更记录用 changeset 或 semantic-release 管理；发布前先构建并测试。',
  },
  {
    keywords: ['静态博客', 'hexo', 'hugo', 'gatsby', 'astro', 'jekyll', '博客系统', '个人博客', 'blog'],
    guide:
      '（静态博客项目）标准结构：content/ 或 posts/（Markdown 按年份或分类存放，文件名带日期）、themes/，根目录放生成器的站点配置（_config.yml、hugo.toml 或 astro.config.*）、public/，图片按文章存放；另有 plugins/；产物在 public/ 或 dist/，不纳入 git，由 CI 部署。',
  },
  {
    keywords: ['数据可视化', '可视化大屏', 'dashboard', '大屏', '图表项目', 'echarts', '数据大屏'],
    guide:
      '（数据可视化/大屏项目）标准结构：src/pages/ 或 src/screens/（每块大屏一个目录，含布局、图表与模拟数据）、components/、data/、api/（刷新与 WebSocket）、utils/（格式化、配色、缩放）；视口缩放单独处理；主题变量放 styles/ 或 theme/。',
  },
  {
    keywords: [
      '自动化测试',
      '测试框架',
      'e2e',
      'playwright 测试',
      'cypress',
      'pytest',
      'selenium 测试',
      '测试工程',
    ],
    guide:
      '（自动化测试项目）标准结构：e2e/ 按业务模块划分，另有 integration/、unit/；support/ 或 helpers/（页面对象、夹具、断言、数据工厂）、fixtures/、config/（playwright.config.ts、cypress.config.js 或 pytest.ini）、reports/（不纳入 git）；CI 用的 scripts/；提供 .env.example 模板。',
  },
  {
    keywords: ['定时任务', '调度', 'cron', 'airflow', 'celery', '定时脚本', 'job 调度', 'schedule'],
    guide:
      '（定时任务/调度项目）标准结构：jobs/ 或 tasks/（每个任务含逻辑、注册与参数结构）、scheduler/（cron 表达式、依赖、重试；airflow 用 dags/，celery 用 beat 配置）、common/ 或 lib/、config/、logs/（不纳入 git）；任务要幂等并自带重试；另有 monitoring/ 或 alerts/。',
  },
  {
    keywords: ['haskell', 'clojure', 'perl', 'haskell 项目', 'clojure 项目', 'perl 脚本'],
    guide:
      '（Haskell/Clojure/Perl 项目）标准结构：Haskell 使用 src/、app/、test/、bench/；Clojure 使用按命名空间划分的 src/，以及 test/、resources/；Perl 使用 lib/、bin/、t/，配 cpanfile。',
  },
  {
    keywords: ['objective-c', 'objective c', 'objc', 'obj-c', 'ios 原生 oc', 'oc 开发'],
    guide:
      '（Objective-C 项目）标准结构：Models/、Views/、Controllers/、Supporting Files/、Resources/、Classes/；头文件与实现文件成对放在同一目录；另有 Tests 目录；依赖用 CocoaPods 或 SPM。',
  },
  {
    keywords: ['groovy', 'gradle 脚本', 'gradle 插件', 'jenkinsfile', 'groovy 脚本'],
    guide:
      '（Groovy/Gradle 项目）标准结构：build.gradle、settings.gradle、gradle.properties，构建逻辑放 gradle/；src/main/groovy/（controller、service、model）、src/main/resources/、src/test/groovy/；公用的流水线步骤放 vars/。',
  },
  {
    keywords: ['win32', 'winapi', 'windows 桌面', 'mfc', 'c++ mfc', 'qt windows', 'windows 原生'],
    guide:
      '（Windows 原生/Win32 项目）标准结构：一个解决方案，src/ 下每个项目一个目录，src/<模块>/（头文件与源码放在一起）、resources/（资源脚本、图标、对话框）、include/、tests/；MFC 使用 doc/、view/、dlg/；第三方库放 third_party/ 或 libs/；产物在 out/，不纳入 git。',
  },
  {
    keywords: ['graalvm', 'jvm 项目', 'kotlin 后端', 'kotlin 服务', 'kotlin 项目', 'ktor'],
    guide:
      '（Kotlin/JVM 非 Android 项目）标准结构：Gradle 布局，src/main/kotlin/（controllers/、services/、repository/、models/）、src/main/resources/、src/test/kotlin/；Ktor 另有 routes/；多模块分为 core/、infra/、app/。',
  },
  {
    keywords: ['haskell 前端', 'clojurescript', 're-frame', 'reagent', 'elm', 'purescript', '函数式前端'],
    guide:
      '（函数式前端项目）标准结构：ClojureScript 使用 src/、test/、public/、resources/；Elm 使用 src/、tests/、public/；PureScript 使用 src/、test/、public/；产物在 dist/，不纳入 git。',
  },
  {
    keywords: ['lua', 'redis 脚本', 'openresty', 'nginx 配置', 'lua 脚本'],
    guide:
      '（Lua/脚本项目）标准结构：src/ 或 lib/（每个文件一项职责）、scripts/、conf/ 或 config/；模块按包路径组织（如 lib/<模块>/init.lua），不要全部写在一个 main.lua 里。',
  },
  {
    keywords: [
      '嵌入式',
      '固件',
      'stm32',
      'esp32',
      'esp8266',
      'arduino',
      '树莓派',
      'raspberry',
      '单片机',
      'rtos',
      'freertos',
      'verilog',
      'fpga',
      '硬件',
    ],
    guide:
      '（嵌入式/硬件项目）标准结构：src/（drivers/、app/、hal/）、include/、boards/ 或 platform/、tests/；链接脚本与启动文件放 arch/ 或 startup/；硬件描述使用 rtl/、tb/ 或 sim/、constraints/。',
  },
  {
    keywords: ['shell 脚本', 'bash 脚本', 'zsh 脚本', '命令行工具', 'cli 工具', 'shell 工具'],
    guide:
      '（Shell/CLI 工具项目）标准结构：bin/ 与 lib/（公用函数，如 lib/common.sh、lib/log.sh），默认配置放 etc/ 或 conf/；每个脚本开头写用法说明与 set -euo pipefail；提供 install.sh，或含 install、uninstall、test 目标的 Makefile。',
  },
  {
    keywords: [
      '文档站',
      'vitepress',
      'docusaurus',
      'mkdocs',
      '知识库',
      'wiki',
      'docs 站点',
      '文档网站',
      'docsify',
    ],
    guide:
      '（文档站项目）标准结构：docs/ 按内容领域划分（guide/、api/、tutorial/），.vitepress/ 或 .docusaurus/（配置、主题、插件），public/ 或 static/；多语言内容放 i18n/ 下各语言目录；侧边栏与内容目录一致。',
  },
  {
    keywords: [
      '数据库项目',
      '数据库脚本',
      'sql 脚本',
      '迁移脚本',
      'migration',
      'postgres',
      'postgresql',
      'mysql',
      'sqlite',
      'redis 服务',
      '数据库 schema',
    ],
    guide:
      '（数据库项目）标准结构：migrations/ 按版本编号，只追加，每个都配回退脚本；db/schema/（tables/、views/、functions/）；db/seeds/ 或 fixtures/；db/procedures/；本地数据库用 .env 与 docker-compose。',
  },
  {
    keywords: [
      '打包',
      '发布脚本',
      'fastlane',
      'xcodebuild',
      'dmg',
      'ipa',
      'release 流程',
      '发版',
      'app store',
    ],
    guide:
      '（打包/发布项目）标准结构：scripts/release/ 按平台划分（macos/、windows/、ios/、android/），配 CI 工作流文件；产物在 dist/ 或 build/，不纳入 git；fastlane/Fastfile、fastlane/Appfile、fastlane/actions/；证书通过钥匙串或签名仓库管理，绝不写明文。',
  },
  {
    keywords: ['node', 'node.js', 'nodejs', 'express', 'koa', 'nestjs'],
    guide:
      '（Node 后端项目）标准结构：入口 src/index.js 或 .ts，或 server.js；src/routes/、src/controllers/、src/services/、src/models/、src/middleware/、src/config/、src/utils/；package.json 与 .env 放根目录。',
  },
  {
    keywords: ['python', 'django', 'flask', 'fastapi'],
    guide:
      '（Python 项目）标准结构：src/ 或包目录，tests/，requirements.txt 或 pyproject.toml；模块分为 models/、services/、api/、utils/；不要全部写在一个文件里。',
  },
  {
    keywords: ['桌面', 'electron', 'tauri', 'flutter', '小程序', 'miniprogram'],
    guide:
      '（桌面/移动端项目）标准结构：沿用框架的官方布局。Electron 使用 main/（主进程）与 renderer/（渲染进程）；Tauri 使用 src-tauri/ 与 src/（前端）；Flutter 使用 lib/，其中有 widgets/、pages/、services/、models/。',
  },
  {
    keywords: ['后端', 'server', 'api 服务', '接口服务'],
    guide:
      '（后端服务）标准结构：routes/、controllers/ 或 handlers/、services/、models/ 或 repository/、middleware/、config/、utils/；入口在 src/ 或根目录；附依赖清单与环境变量文件。',
  },
]
