package com.intellij.execution.testframework.sm.runner;

public class SMTestProxy {
  public boolean isDefect() {
    return false;
  }

  public boolean wasTerminated() {
    return false;
  }

  public static class SMRootTestProxy extends SMTestProxy {}
}
