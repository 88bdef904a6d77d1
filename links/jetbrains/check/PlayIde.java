import com.intellij.execution.ExecutionListener;
import com.intellij.execution.process.ProcessHandler;
import com.intellij.execution.runners.ExecutionEnvironment;
import com.intellij.execution.testframework.sm.runner.SMTRunnerEventsListener;
import com.intellij.execution.testframework.sm.runner.SMTestProxy;
import com.intellij.ide.AppLifecycleListener;
import com.intellij.ide.util.PropertiesComponent;
import com.intellij.openapi.application.ApplicationInfo;
import com.intellij.task.ProjectTaskContext;
import com.intellij.task.ProjectTaskListener;
import com.intellij.task.ProjectTaskManager;
import java.io.InputStream;
import java.io.Reader;
import java.io.Writer;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.HashMap;
import java.util.List;
import java.util.Map;
import java.util.Properties;
import javax.xml.parsers.DocumentBuilderFactory;
import org.w3c.dom.Element;
import org.w3c.dom.NodeList;

/** Plays the IDE: loads the listeners that the plugin's description names, and calls them for each of its arguments. */
final class PlayIde {
  private final Map<String, Object> listeners = new HashMap<>();
  private final Map<String, ProcessHandler> processes = new HashMap<>();
  private final Map<String, Tests> tests = new HashMap<>();

  public static void main(String[] steps) throws Exception {
    PlayIde ide = new PlayIde();
    for (String step : steps) ide.play(step.split(" "));
  }

  private PlayIde() throws Exception {
    try (InputStream description = PlayIde.class.getResourceAsStream("/META-INF/plugin.xml")) {
      NodeList nodes =
          DocumentBuilderFactory.newInstance().newDocumentBuilder().parse(description).getElementsByTagName("listener");
      for (int index = 0; index < nodes.getLength(); index++) {
        Element node = (Element) nodes.item(index);
        Class<?> topic = Class.forName(node.getAttribute("topic"));
        Object listener = Class.forName(node.getAttribute("class")).getDeclaredConstructor().newInstance();
        listeners.put(topic.getName(), topic.cast(listener));
      }
    }
  }

  private <T> T on(Class<T> topic) {
    return topic.cast(listeners.get(topic.getName()));
  }

  private void play(String[] words) throws Exception {
    String name = words.length > 1 ? words[1] : "";
    String end = words[words.length - 1];
    ExecutionEnvironment environment = new ExecutionEnvironment();
    switch (words[0]) {
      case "settings" -> introduce(Path.of(name));
      case "open" -> on(AppLifecycleListener.class).appFrameCreated(List.of());
      case "close" -> on(AppLifecycleListener.class).appWillBeClosed(false);
      case "wait" -> Thread.sleep(Long.parseLong(name) * 1000);
      case "Run", "Debug", "Coverage" -> {
        processes.put(name, new ProcessHandler() {});
        on(ExecutionListener.class).processStarted(words[0], environment, processes.get(name));
      }
      case "stop" -> processes.get(name).putUserData(ProcessHandler.TERMINATION_REQUESTED, true);
      case "exit" ->
          on(ExecutionListener.class)
              .processTerminated(words[2], environment, processes.get(name), Integer.parseInt(end));
      case "test" -> {
        tests.put(name, new Tests());
        on(SMTRunnerEventsListener.class).onTestingStarted(tests.get(name));
      }
      case "tested" -> {
        tests.get(name).end = end;
        on(SMTRunnerEventsListener.class).onTestingFinished(tests.get(name));
      }
      case "build" -> on(ProjectTaskListener.class).started(new ProjectTaskContext());
      case "built" -> on(ProjectTaskListener.class).finished(new Built(end));
      default -> throw new IllegalArgumentException(words[0]);
    }
  }

  /** Gives the IDE its settings and version. Before that, it returns null for both. */
  private static void introduce(Path file) {
    ApplicationInfo.instance =
        new ApplicationInfo() {
          @Override
          public String getFullVersion() {
            return "2024.3 \"EAP\" \\ é";
          }
        };
    PropertiesComponent.instance =
        new PropertiesComponent() {
          @Override
          public String getValue(String name) {
            return read().getProperty(name);
          }

          @Override
          public void setValue(String name, String value) {
            Properties settings = read();
            settings.setProperty(name, value);
            try (Writer writer = Files.newBufferedWriter(file)) {
              settings.store(writer, null);
            } catch (java.io.IOException error) {
              throw new java.io.UncheckedIOException(error);
            }
          }

          private Properties read() {
            Properties settings = new Properties();
            if (!Files.exists(file)) return settings;
            try (Reader reader = Files.newBufferedReader(file)) {
              settings.load(reader);
            } catch (java.io.IOException error) {
              throw new java.io.UncheckedIOException(error);
            }
            return settings;
          }
        };
  }

  private static final class Tests extends SMTestProxy.SMRootTestProxy {
    private String end;

    /** Tests that were stopped count as defective too. */
    @Override
    public boolean isDefect() {
      return !end.equals("fine");
    }

    @Override
    public boolean wasTerminated() {
      return end.equals("stopped");
    }
  }

  private record Built(String end) implements ProjectTaskManager.Result {
    @Override
    public boolean isAborted() {
      return end.equals("stopped");
    }

    @Override
    public boolean hasErrors() {
      return !end.equals("fine");
    }
  }
}
